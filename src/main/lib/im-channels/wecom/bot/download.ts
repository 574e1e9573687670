import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { DownloadMedia } from './inbound-media.ts';

interface Deps {
  fetch: typeof globalThis.fetch;
  decryptFile: (encrypted: Buffer, aesKey: string) => Buffer;
  /** The bot's own endpoint, if it is not WeCom's public one. Its host may send files too. */
  wsUrl?: string;
}

const maxFileBytes = 200 * 1024 * 1024;
const downloadTimeoutMs = 120_000;
/** WeCom keeps the files in Tencent's cloud storage. */
const platformHost = /\.(qq\.com|myqcloud\.com|tencentcos\.cn)$/;

/** Downloads files from WeCom's own servers and decrypts them. */
export function createMediaDownload({ fetch, decryptFile, wsUrl }: Deps): DownloadMedia {
  const ownOrigin = wsUrl && new URL(wsUrl.replace(/^ws/, 'http')).origin;
  return async (address, aesKey) => {
    const url = new URL(address);
    const isPlatformUrl = url.protocol === 'https:' && platformHost.test(url.hostname);
    if (!isPlatformUrl && url.origin !== ownOrigin) {
      throw new Error(`Refused to download a file from ${url.host}`);
    }
    const signal = AbortSignal.timeout(downloadTimeoutMs);
    const response = await fetch(url, { redirect: 'error', signal });
    if (!response.ok) throw new Error(`HTTP ${response.status} ${response.statusText}`);
    const content = Buffer.from(await readBoundedBody(response, maxFileBytes));
    const filename = readFileName(response.headers.get('content-disposition'));
    return { buffer: aesKey ? decryptFile(content, aesKey) : content, filename };
  };
}

function readFileName(disposition: string | null): string | undefined {
  const encoded = /filename\*=utf-8''([^;\s]+)/i.exec(disposition ?? '')?.[1];
  const plain = /filename="?([^";]+)"?/i.exec(disposition ?? '')?.[1];
  const name = encoded ?? plain;
  if (!name) return undefined;
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
