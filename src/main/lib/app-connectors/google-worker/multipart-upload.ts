import { randomUUID } from 'node:crypto';
import type { GoogleRequest } from './google-api.ts';

interface Upload {
  metadata: object;
  mimeType: string;
  content: Uint8Array;
}

/** Returns a request that uploads a file together with its description. */
export function toMultipartUpload({ metadata, mimeType, content }: Upload): GoogleRequest {
  const boundary = randomUUID();
  const head = [
    `--${boundary}`,
    'Content-Type: application/json; charset=UTF-8',
    '',
    toAsciiJson(metadata),
    `--${boundary}`,
    `Content-Type: ${mimeType}`,
    '',
    '',
  ].join('\r\n');
  return {
    isTransfer: true,
    headers: { 'Content-Type': `multipart/related; boundary="${boundary}"` },
    body: Buffer.concat([Buffer.from(head), content, Buffer.from(`\r\n--${boundary}--`)]),
  };
}

/** Escapes everything else, because some servers ignore the character set of a part. */
function toAsciiJson(value: object): string {
  return JSON.stringify(value).replaceAll(/[\u0080-\uffff]/g, (unit) => {
    return `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`;
  });
}
