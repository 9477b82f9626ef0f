/** The data service for all desktops of a unit: `npm run cloud`. */
import { randomBytes, X509Certificate } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { createSecureContext } from 'node:tls';
import { askForAdministrator } from '../services/cloud/terminal.ts';
import { amapKeyOf, type DesktopConfig, readConfig, VERSION } from './config.ts';
import { configFault } from './config-fault.ts';
import { logLine } from './console-log.ts';
import type { Certificate } from './server/exchange.ts';
import { createDesktopServer, type DesktopServer } from './server/index.ts';
import { APP_DIR } from './start-server.ts';
import { CONFIG_PATH, ensureUserDirs, OWNER_ONLY, USER_DIR } from './user-folder.ts';
import { writeWhole } from './whole-file.ts';

const DEFAULT_PORT = 8443;

/** Made at the first start unless the configuration names one. */
function accessKey({ publishableKey }: DesktopConfig): string {
  if (publishableKey) return publishableKey;
  const file = join(USER_DIR, 'publishable-key');
  const kept = existsSync(file) && readFileSync(file, 'utf8').trim();
  if (kept) return kept;
  // Without a key the service would open to everybody.
  const made = `qv_${randomBytes(24).toString('hex')}`;
  writeWhole(file, made, OWNER_ONLY);
  return made;
}

/** Null when none is configured. Half a setting or a wrong file would open the service to nobody, or not as it is meant. */
function certificateOf(config: DesktopConfig): Certificate | null {
  const read = (name: 'serviceCertificate' | 'servicePrivateKey') => {
    const setting = config[name];
    if (!setting) throw new Error(`配置文件中缺少 ${name}，证书与私钥须同时填写`);
    const file = resolve(USER_DIR, setting);
    try {
      return readFileSync(file, 'utf8');
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
      throw new Error(`${name} 所指的文件${isMissing ? '不存在' : '无法读取'}：${file}`);
    }
  };
  if (!config.serviceCertificate && !config.servicePrivateKey) return null;
  const certificate = { cert: read('serviceCertificate'), key: read('servicePrivateKey') };
  try {
    createSecureContext(certificate);
  } catch (error) {
    throw new Error(
      `serviceCertificate 与 servicePrivateKey 须是同一证书的 PEM 文件，且私钥不设密码（${(error as Error).message}）`,
    );
  }
  // Desktops look for an IP address among a certificate's IP addresses, never among its names.
  const [, ip] = /^DNS:([\d.]+)$/.exec(new X509Certificate(certificate.cert).subjectAltName ?? '') ?? [];
  if (ip)
    throw new Error(`证书把 IP 地址写成了域名，各桌面端不会接受。请用 subjectAltName=IP:${ip} 重新生成证书`);
  return certificate;
}

function portOf({ servicePort = DEFAULT_PORT }: DesktopConfig): number {
  const port = Number(servicePort);
  if (/^\d+$/.test(String(servicePort)) && port < 65_536) return port;
  throw new Error(`servicePort 须是 65535 以内的端口号，现为 ${servicePort}`);
}

/** The first name that a certificate holds: what desktops have to call the service. */
function nameIn({ cert }: Certificate): string {
  const names = new X509Certificate(cert).subjectAltName ?? '';
  return /(?:DNS|IP Address):([^,]+)/.exec(names)?.[1] ?? 'localhost';
}

function introduce(
  { port }: DesktopServer,
  certificate: Certificate | null,
  key: string,
  { servicePage }: DesktopConfig,
): void {
  const address = certificate ? `https://${nameIn(certificate)}:${port}` : `http://127.0.0.1:${port}`;
  console.log(`数据服务已启动：${address}`);
  if (!certificate)
    console.log(
      `尚未设置证书，仅本机可用。请在 ${CONFIG_PATH} 中填写 serviceCertificate 与 servicePrivateKey（PEM 文件）后重新启动。`,
    );
  console.log(`各桌面端的 config.json 中填写：
  "cloudUpstream": "${address}",
  "publishableKey": "${key}"`);
  if (certificate) console.log('证书由本单位自行签发时，另以 "cloudCertificate" 填写证书文件的路径。');
  if (servicePage)
    console.log('注意：已开启 servicePage，任何能访问本服务的人都可以读写全部账号与数据，无需登录。');
}

try {
  ensureUserDirs();
  const fault = configFault(CONFIG_PATH);
  // Without its settings it would answer under another address, or with another key.
  if (fault) throw new Error(fault.text);
  const config = readConfig(CONFIG_PATH);
  const certificate = certificateOf(config);
  const key = accessKey(config);
  // The service answers itself, also where the same configuration serves a desktop.
  const current = () => ({ ...readConfig(CONFIG_PATH), cloudUpstream: '', publishableKey: key });
  const server = await createDesktopServer({
    appDir: APP_DIR,
    userDataDir: USER_DIR,
    version: VERSION,
    getAmapKey: () => amapKeyOf(current()),
    getConfig: current,
    log: (tag, message) => logLine(`[${tag}] ${message}`),
    port: portOf(config),
    certificate,
    accessKey: key,
    tablesOnly: !config.servicePage,
  });
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
  introduce(server, certificate, key, config);
  await askForAdministrator(await server.cloud.tables());
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  console.error(
    code === 'EADDRINUSE'
      ? '端口已被占用：数据服务可能已在运行；否则请用 servicePort 填写另一个端口。'
      : `数据服务未能启动：${message}`,
  );
  process.exit(1);
}
