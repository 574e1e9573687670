import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { MediaGenerationInputError } from '../errors.ts';
import { type FileAccess, readAuthorizedFile } from './references.ts';

const maxArgvFileBytes = 64 * 1024 * 1024;
const argvSchema = z
  .array(z.string().refine((word) => !word.includes('\0')))
  .min(1)
  .max(256);

/** Returns the router's command line, which the agent gives inline or, if it is long, in a file. */
export async function loadRouterInput(
  input: Record<string, unknown>,
  access: FileAccess,
): Promise<string[]> {
  const source = validateRouterInputSource(input);
  if (source) return loadRouterInputFile(source, access);
  return (
    argvSchema.safeParse(input.argv).data ?? refuse('argv must contain 1–256 strings without NUL')
  );
}

/** Returns the file and its expected digest, or undefined for an inline command line. */
function validateRouterInputSource({
  argv,
  argv_file: file,
  argv_file_sha256: digest,
}: Record<string, unknown>) {
  if ((argv === undefined) === (file === undefined))
    refuse('Provide exactly one of argv or argv_file');
  if (file === undefined)
    return digest === undefined ? undefined : refuse('argv_file_sha256 requires argv_file');
  if (typeof file !== 'string' || !path.isAbsolute(file) || file.includes('\0')) {
    refuse('argv_file must be a non-empty absolute path without NUL');
  }
  if (digest !== undefined && (typeof digest !== 'string' || !/^[\da-f]{64}$/i.test(digest))) {
    refuse('argv_file_sha256 must be a 64-character SHA-256 hex digest');
  }
  return { file, digest: digest?.toLowerCase() };
}

async function loadRouterInputFile(
  source: { file: string; digest?: string },
  access: FileAccess,
): Promise<string[]> {
  const bytes = await readAuthorizedFile(source.file, maxArgvFileBytes, access);
  if (source.digest && source.digest !== sha256Hex(bytes))
    refuse('argv_file SHA-256 does not match argv_file_sha256');
  const argv =
    argvSchema.safeParse(decodeJson(bytes)).data ??
    refuse('argv_file must contain 1–256 strings without NUL');
  if (argv[0] !== 'run')
    refuse('argv_file only supports run; use argv for list, params, status or cancel');
  return argv;
}

function decodeJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes));
  } catch {
    return refuse('argv_file must contain valid UTF-8 JSON (an array of strings, without BOM)');
  }
}

function refuse(message: string): never {
  throw new MediaGenerationInputError(message);
}
