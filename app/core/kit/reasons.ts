/** Why something has failed, in words that tell the user what to do. The original goes into the log. */

export const UNEXPECTED = '程序出现意外错误，请重试';

const DAMAGED = '文件内容已损坏或不是所需的格式，请换一个文件';

/** By the error's name, or by what it says. */
const REASONS: readonly (readonly [pattern: RegExp, reason: string])[] = [
  [/^QuotaExceededError/, '存储空间不足，请清理磁盘后重试'],
  [/^(NotAllowed|Security)Error/, '浏览器没有授权，请在浏览器设置中允许后重试'],
  [/^Not(Readable|Found)Error/, '文件已被移动或正被占用，请重新选择'],
  [/^SyntaxError|outside the bounds|compressed data|end-of-block|incorrect header/, DAMAGED],
  [/^TypeError: .*(fetch|import|network|load)/i, '网络或本机服务没有应答，请检查后重试'],
];

export const isChinese = (text: string): boolean => /\p{Script=Han}/u.test(text);

export function reasonOf(error: unknown): string {
  const original = String(error);
  if (isChinese(original)) return error instanceof Error ? error.message : original;
  console.warn(error);
  return REASONS.find(([pattern]) => pattern.test(original))?.[1] ?? UNEXPECTED;
}
