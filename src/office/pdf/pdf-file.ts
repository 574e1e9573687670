import { inflateSync } from 'node:zlib';
import { errorCode } from '#shared/errors.ts';
import { megabyte, readInputFile } from '../common/files.ts';
import { InputError } from '../common/input-error.ts';

export function encryptedError(file: string): InputError {
  return new InputError(`${file} is encrypted. Ask the user for a copy without a password.`);
}

export function damagedError(file: string): InputError {
  return new InputError(`${file} is damaged or is not a PDF file. Ask the user for another copy.`);
}

const maxStreamBytes = 300 * megabyte;
/** Deflate shrinks data by at most this factor, so shorter streams need no check. */
const maxCompression = 1032;

/** Returns the content of a PDF file. Throws if one of its compressed streams would unpack to a huge size. */
export function readPdfFile(file: string): Uint8Array {
  const content = readInputFile(file);
  for (const { 0: keyword, index } of content.toString('latin1').matchAll(/(?<!end)stream\r?\n/g)) {
    const start = index + keyword.length;
    const end = content.indexOf('endstream', start);
    if (end < 0) break;
    if (
      (end - start) * maxCompression > maxStreamBytes &&
      isOversized(content.subarray(start, end))
    ) {
      throw new InputError(
        `${file} was not opened: it would unpack to more than ${maxStreamBytes / megabyte} MB, and may be a zip bomb.`,
      );
    }
  }
  return new Uint8Array(content);
}

function isOversized(stream: Buffer): boolean {
  try {
    inflateSync(stream, { maxOutputLength: maxStreamBytes });
    return false;
  } catch (error) {
    // Any other error means that the stream is not deflated.
    return errorCode(error) === 'ERR_BUFFER_TOO_LARGE';
  }
}
