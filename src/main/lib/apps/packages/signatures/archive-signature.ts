import { createHash, verify as verifySignature } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { archiveInvalid } from '../archive/read-archive.ts';
import { type OpenArchiveSnapshot, readExactly } from '../archive/snapshots.ts';
import type { OriginVerification } from './origin-verification.ts';
import { type AppSigningKey, importAppSigningKey } from './signing-keys.ts';

/** The keys that vouch for packages, from one signing-key directory. */
export interface SigningTrust {
  readonly sourceUrl: string;
  readonly keys: readonly AppSigningKey[];
  readonly revokedKids: ReadonlySet<string>;
}

type SignedSnapshot = Omit<OpenArchiveSnapshot, 'handle'> &
  ({ readonly path: string } | { readonly handle: FileHandle });

interface ArchiveSignature {
  /** The SHA-256 of the whole archive, in lower-case hexadecimal digits. */
  readonly sha256: string;
  /** Checks who signed the archive. Throws if it was changed since. */
  readonly verify: (trust: SigningTrust) => OriginVerification;
}

const endRecordSignature = 0x06054b50;
const endRecordBytes = 22;
const commentLengthBytes = 2;
const maxCommentBytes = 0xffff;
const chunkBytes = 1024 ** 2;

/** Reads the signature that a package carries in the comment of its archive. */
export async function readLocalArchiveSignature(
  snapshot: SignedSnapshot,
): Promise<ArchiveSignature> {
  return withHandle(snapshot, async (source) => {
    const comment = await readComment(source);
    const offset = await readZipLength(source, comment.length);
    const whole = createHash('sha256');
    const readInto = async (from: number, to: number): Promise<void> => {
      const chunk = Buffer.allocUnsafe(Math.min(chunkBytes, to - from));
      for (let at = from; at < to; at += chunk.length) {
        const length = Math.min(chunk.length, to - at);
        await readExactly(source, chunk, 0, length, at);
        whole.update(chunk.subarray(0, length));
      }
    };
    await readInto(0, offset - commentLengthBytes);
    // What was signed is the same archive with an empty comment.
    const signed = whole.copy().update(Buffer.alloc(commentLengthBytes)).digest();
    await readInto(offset - commentLengthBytes, source.sizeBytes);
    return {
      sha256: whole.digest('hex'),
      verify: (trust) => {
        source.signal?.throwIfAborted();
        return verifyOrigin(comment, signed, trust);
      },
    };
  });
}

// "nkapp-signature-v1:<key id>:<signature>". The signature has the raw form of ES256, in base64url.
const signatureMarker = 'nkapp-signature-v1:';
const signatureForm = /^nkapp-signature-v1:([\w-]{1,128}):([\w-]{86})$/;

function verifyOrigin(
  comment: Buffer,
  signedDigest: Buffer,
  { sourceUrl, keys, revokedKids }: SigningTrust,
): OriginVerification {
  const text = comment.toString('latin1');
  // Other tools write comments of their own.
  if (!text.startsWith(signatureMarker)) return { origin: 'unofficial', reason: 'unsigned' };
  const [, kid, signature = ''] = signatureForm.exec(text) ?? [];
  if (!kid) throw archiveInvalid('NKAPP 签名格式无效。');
  const key = keys.find((candidate) => candidate.kid === kid);
  if (!key) return { origin: 'unofficial', reason: 'unknown-key', kid, sourceUrl };
  const { publicKey } = importAppSigningKey(key);
  const isGenuine = verifySignature(
    'sha256',
    signedDigest,
    { key: publicKey, dsaEncoding: 'ieee-p1363' },
    Buffer.from(signature, 'base64url'),
  );
  if (!isGenuine) throw archiveInvalid('NKAPP 签名与归档内容不符。');
  if (key.status === 'revoked' || revokedKids.has(kid)) {
    return { origin: 'unofficial', reason: 'revoked-key', kid, sourceUrl };
  }
  return { origin: 'official', kid, sourceUrl };
}

async function withHandle<Result>(
  snapshot: SignedSnapshot,
  work: (source: OpenArchiveSnapshot & { handle: FileHandle }) => Promise<Result>,
): Promise<Result> {
  if ('handle' in snapshot) return work(snapshot);
  const handle = await open(snapshot.path);
  try {
    return await work({ ...snapshot, handle });
  } finally {
    await handle.close();
  }
}

/** Returns the bytes of the archive's comment, which the last record of the archive declares. */
export async function readComment(source: OpenArchiveSnapshot): Promise<Buffer> {
  const tail = Buffer.alloc(Math.min(source.sizeBytes, endRecordBytes + maxCommentBytes));
  await readExactly(source, tail, 0, tail.length, source.sizeBytes - tail.length);
  const signature = Buffer.alloc(4);
  signature.writeUInt32LE(endRecordSignature);
  const start = tail.lastIndexOf(signature, tail.length - endRecordBytes);
  const comment = tail.subarray(start + endRecordBytes);
  const declaredLength =
    start < 0 ? -1 : tail.readUInt16LE(start + endRecordBytes - commentLengthBytes);
  if (declaredLength !== comment.length) throw archiveInvalid('无法读取 NKAPP ZIP 签名注释。');
  return comment;
}

/** Returns where the comment begins. Throws unless the end of the archive says the same. */
export async function readZipLength(
  source: OpenArchiveSnapshot & { readonly handle: Pick<FileHandle, 'stat'> },
  commentLength: number,
): Promise<number> {
  const offset = source.sizeBytes - commentLength;
  if (!Number.isSafeInteger(offset) || offset < endRecordBytes) {
    throw archiveInvalid('NKAPP ZIP 边界无效。');
  }
  const record = Buffer.alloc(endRecordBytes);
  const { size } = await source.handle.stat();
  if (size === source.sizeBytes) {
    await readExactly(source, record, 0, endRecordBytes, offset - endRecordBytes);
    const declaredLength = record.readUInt16LE(endRecordBytes - commentLengthBytes);
    if (record.readUInt32LE(0) === endRecordSignature && declaredLength === commentLength) {
      return offset;
    }
  }
  throw archiveInvalid('NKAPP ZIP 注释边界无效。');
}
