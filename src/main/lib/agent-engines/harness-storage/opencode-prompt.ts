import { lstat, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, type ErrorCode, errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { makePrivateDirectory } from './harness-storage.ts';

/** Windows allows 32,767 characters in a variable. */
const MAX_INLINE_CONFIG_BYTES = 30_000;
const INLINE_LAUNCH_LIMITS = { maxVariableBytes: 32_767 };
const OPENCODE_PROMPT_STORAGE_ERRORS = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT']);

export class OpenCodePromptMaterializationError extends CodedError {
  readonly stage = 'prompt-materialization';
  readonly operation: string;
  readonly inlineFallbackAllowed: boolean;

  /** Takes over the code of a failed system call, such as "ENOSPC". */
  constructor(operation: string, cause: unknown, inlineFallbackAllowed = false) {
    const reason = (cause instanceof Error && cause.message) || 'unknown error';
    const message = `OpenCode prompt ${operation} failed: ${reason}`;
    super((errorCode(cause) ?? 'OPENCODE_PROMPT_INVALID') as ErrorCode, { message, cause });
    this.operation = operation;
    this.inlineFallbackAllowed = inlineFallbackAllowed;
  }
}

function isStorageError(error: unknown): boolean {
  return OPENCODE_PROMPT_STORAGE_ERRORS.has(errorCode(error) ?? '');
}

/** Returns true if the file holds the text and false if it is missing. Throws if it was changed or replaced. */
async function verifySnapshot(file: string, expectedText: string): Promise<boolean> {
  try {
    if ((await lstat(file)).isFile() && (await readFile(file, 'utf8')) === expectedText)
      return true;
    throw new Error('OpenCode prompt snapshot is not an unchanged regular file');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw new OpenCodePromptMaterializationError('verify', error, isStorageError(error));
  }
}

/** Returns a directory as OpenCode's file references must spell it. They cannot escape any character. */
export function referencePath(
  directory: string,
  { platform, home }: { platform: string; home: string } = {
    platform: process.platform,
    home: homedir(),
  },
): string {
  const paths = platform === 'win32' ? path.win32 : path.posix;
  const withSlashes = (text: string): string => text.replaceAll(paths.sep, '/');
  const isRepresentable = (text: string) =>
    !/[{}]/.test(text) && JSON.stringify(text) === `"${text}"`;
  if (isRepresentable(withSlashes(directory))) return withSlashes(directory);
  const relative = withSlashes(paths.relative(home, directory));
  const isOutside = paths.isAbsolute(relative) || relative === '..' || relative.startsWith('../');
  if (!isOutside && isRepresentable(relative)) return `~/${relative}`;
  throw new OpenCodePromptMaterializationError(
    'reference',
    new Error('OpenCode prompt directory cannot be represented by the native file reference'),
  );
}

/** Stores a prompt under the digest of its text, and returns the reference to it. */
export async function writeOpenCodePrompt(
  configurationDir: string,
  prompt: string,
): Promise<string> {
  const directory = path.join(configurationDir, 'prompts');
  const text = Buffer.from(prompt).toString();
  const name = `${sha256Hex(text)}.md`;
  const reference = `{file:${referencePath(directory)}/${name}}`;
  const file = path.join(directory, name);
  if (await verifySnapshot(file, text)) return reference;
  try {
    await makePrivateDirectory(directory);
    await createFileAtomic(file, text);
  } catch (error) {
    throw new OpenCodePromptMaterializationError('write', error, isStorageError(error));
  }
  return reference;
}

interface OpenCodePromptTransport {
  /** Returns what stands for the prompt in the configuration: a file reference, or else the text. */
  materialize(promptText: string): Promise<string>;
  serialize(configuration: object): {
    content: string;
    processLaunchLimits?: typeof INLINE_LAUNCH_LIMITS;
  };
}

/** Returns the transport for one configuration. Short prompts are inlined if the disk refuses their files. */
export function createOpenCodePromptTransport(context: {
  writePrompt: (promptText: string) => Promise<string>;
  log: CategoryLogger;
}): OpenCodePromptTransport {
  let fallback: OpenCodePromptMaterializationError | undefined;
  return {
    async materialize(promptText) {
      try {
        return await context.writePrompt(promptText);
      } catch (error) {
        if (!(error instanceof OpenCodePromptMaterializationError)) throw error;
        const fits = Buffer.byteLength(JSON.stringify(promptText)) <= MAX_INLINE_CONFIG_BYTES;
        if (!error.inlineFallbackAllowed || hasSubstitution(promptText) || !fits) throw error;
        fallback ??= error;
        return promptText;
      }
    },
    serialize(configuration) {
      const content = JSON.stringify(configuration);
      if (!fallback) return { content };
      const configBytes = Buffer.byteLength(content);
      if (configBytes > MAX_INLINE_CONFIG_BYTES) {
        throw new OpenCodePromptMaterializationError('inline-budget', fallback);
      }
      context.log.warn('OpenCode prompt configuration selected bounded inline fallback', {
        stage: fallback.stage,
        operation: fallback.operation,
        errorCode: fallback.code,
        strategy: 'bounded-inline',
        configBytes,
      });
      return { content, processLaunchLimits: INLINE_LAUNCH_LIMITS };
    },
  };
}

/** Returns true if OpenCode would replace part of the text with a variable or the content of a file. */
export function hasSubstitution(text: string): boolean {
  return /\{(?:env|file):/.test(text);
}
