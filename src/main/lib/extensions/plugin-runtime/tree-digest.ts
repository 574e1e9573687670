import { createHash } from 'node:crypto';

export interface RuntimeFile {
  /** Relative to the root of the tree, with "/" separators. */
  relativePath: string;
  /** The permission bits. */
  mode: number;
  content: Uint8Array;
}

/**
 * Returns the SHA-256 of the files, in the given order. In version 2 each field follows its length as an unsigned
 * 64-bit number, so that no two different trees give the same bytes.
 */
export function digestRuntimeFiles(files: readonly RuntimeFile[], version = 2): string {
  const hash = createHash('sha256');
  if (version === 2) hash.update('dovri-plugin-runtime-tree-v2\0');
  for (const { relativePath, mode, content } of files) {
    for (const field of [relativePath, mode.toString(8), content]) {
      const bytes = typeof field === 'string' ? Buffer.from(field) : field;
      if (version === 2) hash.update(lengthOf(bytes)).update(bytes);
      else hash.update(bytes).update('\0');
    }
  }
  return hash.digest('hex');
}

function lengthOf(bytes: Uint8Array): Uint8Array {
  const length = Buffer.alloc(8);
  length.writeBigUInt64BE(BigInt(bytes.length));
  return length;
}
