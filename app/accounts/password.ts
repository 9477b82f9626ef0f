/** How passwords are kept: salted, as SHA-256. Pure, and answers at once; the data service uses it too. */

const K = new Uint32Array(64);
const START = new Uint32Array(8);
{
  // The first 32 bits behind the point of the cube and square roots of the first primes.
  const fraction = (x: number) => ((x - Math.floor(x)) * 2 ** 32) >>> 0;
  for (let n = 2, found = 0; found < 64; n++) {
    let prime = true;
    for (let d = 2; d * d <= n; d++) if (n % d === 0) prime = false;
    if (!prime) continue;
    if (found < 8) START[found] = fraction(Math.sqrt(n));
    K[found++] = fraction(Math.cbrt(n));
  }
}

const turned = (x: number, by: number) => (x >>> by) | (x << (32 - by));

function bytesOf(text: string): Uint8Array {
  // An unpaired surrogate has no UTF-8 form.
  return /\p{Surrogate}/u.test(text)
    ? Uint8Array.from({ length: text.length }, (_, i) => text.charCodeAt(i) & 255)
    : new TextEncoder().encode(text);
}

export function qvSha256(text: string): string {
  const bytes = bytesOf(text);
  const padded = new DataView(new ArrayBuffer(((bytes.length + 72) >> 6) << 6));
  bytes.forEach((byte, i) => {
    padded.setUint8(i, byte);
  });
  padded.setUint8(bytes.length, 128);
  padded.setUint32(padded.byteLength - 8, Math.floor(bytes.length / 2 ** 29));
  padded.setUint32(padded.byteLength - 4, bytes.length << 3);

  const state = Uint32Array.from(START);
  const w = new Uint32Array(64);
  for (let block = 0; block < padded.byteLength; block += 64) {
    for (let i = 0; i < 16; i++) w[i] = padded.getUint32(block + 4 * i);
    for (let i = 16; i < 64; i++) {
      const a = w[i - 15];
      const b = w[i - 2];
      const s0 = turned(a, 7) ^ turned(a, 18) ^ (a >>> 3);
      const s1 = turned(b, 17) ^ turned(b, 19) ^ (b >>> 10);
      w[i] = w[i - 16] + s0 + w[i - 7] + s1;
    }
    let [a, b, c, d, e, f, g, h] = state;
    for (let i = 0; i < 64; i++) {
      const s1 = turned(e, 6) ^ turned(e, 11) ^ turned(e, 25);
      const t1 = (h + s1 + ((e & f) ^ (~e & g)) + K[i] + w[i]) | 0;
      const s0 = turned(a, 2) ^ turned(a, 13) ^ turned(a, 22);
      const t2 = (s0 + ((a & b) ^ (a & c) ^ (b & c))) | 0;
      [h, g, f, e, d, c, b, a] = [g, f, e, (d + t1) | 0, c, b, a, (t1 + t2) | 0];
    }
    [a, b, c, d, e, f, g, h].forEach((value, i) => {
      state[i] += value;
    });
  }
  return Array.from(state, (word) => word.toString(16).padStart(8, '0')).join('');
}

export function qvNewSalt(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(12)), (byte) =>
    byte.toString(16).padStart(2, '0'),
  ).join('');
}

export function qvHashPwd(password: string, salt = ''): string {
  return qvSha256(`${salt}:${password.trim()}`);
}

/** What was typed while the input method still wrote full-width characters. */
export function qvFw2hw(text: string): string {
  return text
    .replace(/[！-～]/g, (char) => String.fromCharCode(char.charCodeAt(0) - 0xfee0))
    .replaceAll('　', ' ');
}

/** In lower case. */
export const QV_WEAK_PWDS: readonly string[] = [
  '123456',
  '1234567',
  '12345678',
  '123456789',
  '1234567890',
  '111111',
  '000000',
  '666666',
  '888888',
  '123123',
  '654321',
  'abc123',
  'password',
  'qwerty',
];

/** Which of the two entries of a new password, in half-width form, is not accepted, and why; null when both are. */
export function newPasswordProblem(
  password: string,
  again: string,
): { field: 'password' | 'again'; text: string } | null {
  // Blanks around a password are not part of it.
  if (password.length < 6 || !password.trim()) return { field: 'password', text: '新密码至少 6 位' };
  if (QV_WEAK_PWDS.includes(password.toLowerCase()))
    return { field: 'password', text: '该密码过于简单，请更换' };
  return password === again ? null : { field: 'again', text: '两次输入的新密码不一致' };
}
