import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

const maxNameBytes = 255;
const maxProbes = 20;

/** Proposes a path for a copy beside the file. With `probe`, it prefers the lowest free number to a random name. */
export async function suggestTextDocumentCopyPath(
  filePath: string,
  label: string,
  probe: boolean,
): Promise<string> {
  const suffix = ` - ${label}`;
  for (let number = 1; probe && number <= maxProbes; number++) {
    const candidate = withSuffix(filePath, number === 1 ? suffix : `${suffix} (${number})`);
    const failure = await lstat(candidate).then(() => undefined, errorCode);
    if (failure === 'ENOENT') return candidate;
    if (failure) break;
  }
  return withSuffix(filePath, `${suffix} (${randomUUID().slice(0, 8)})`);
}

function withSuffix(filePath: string, suffix: string): string {
  const { dir, name, ext } = path.parse(filePath);
  const ending = Buffer.byteLength(suffix + ext) <= maxNameBytes ? suffix + ext : suffix;
  const room = new Uint8Array(Math.max(0, maxNameBytes - Buffer.byteLength(ending)));
  // The encoder stops before a character that does not fit whole.
  const { read } = new TextEncoder().encodeInto(name, room);
  return path.join(dir, name.slice(0, read) + ending);
}
