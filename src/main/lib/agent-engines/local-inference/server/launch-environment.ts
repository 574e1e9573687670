import { lstat, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorCode } from '#shared/errors.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** Keeps the server away from configuration files and cached settings of the user's other llama.cpp programs. */
export interface LlamaConfigIsolation {
  environment: { APPDATA: string; PROGRAMDATA: string };
  /** Removes the directories. Does nothing after it has succeeded once. */
  cleanup: () => Promise<void>;
}

const replacedKeys = new Set(['appdata', 'programdata', 'ggml_vk_intel_mmv_opt']);

/** Returns the environment of the server and of its helper programs. */
export function buildLlamaRuntimeEnvironment(options: {
  environment?: Environment;
  isolation: LlamaConfigIsolation;
  intelMmvOptimization?: boolean;
  pathEntries?: readonly string[];
  /** The environment of this process. */
  inherited?: Environment;
}): Record<string, string | undefined> {
  const { environment: extra = {}, isolation, inherited = process.env } = options;
  const { intelMmvOptimization = false, pathEntries = [] } = options;
  const kept = Object.entries({ ...inherited, ...extra }).filter(([key]) => {
    const name = key.toLowerCase();
    return !name.startsWith('llama_') && !replacedKeys.has(name);
  });
  const result: Record<string, string | undefined> = {
    ...Object.fromEntries(kept),
    ...isolation.environment,
  };
  if (intelMmvOptimization) result.GGML_VK_INTEL_MMV_OPT = '1';
  if (pathEntries.length === 0) return result;

  const searchPath = findSearchPath(extra) ?? findSearchPath(inherited);
  for (const key of Object.keys(result)) if (isPathKey(key)) delete result[key];
  result.PATH = [...pathEntries, searchPath].filter(Boolean).join(path.delimiter);
  return result;
}

function findSearchPath(environment: Environment): string | undefined {
  return Object.entries(environment).find(([key, value]) => isPathKey(key) && value)?.[1];
}

function isPathKey(key: string): boolean {
  return key.toLowerCase() === 'path';
}

/** Returns the directories without repetitions. Throws if one of them is not on a drive of this computer. */
export function normalizeRuntimePathEntries(entries: readonly unknown[]): readonly string[] {
  const distinct = new Map<string, string>();
  for (const entry of entries) {
    // A control character or a separator would add another directory.
    // oxlint-disable-next-line no-control-regex
    if (typeof entry !== 'string' || !isAbsoluteLocalPath(entry) || /[\0-\x1f\x7f;]/.test(entry)) {
      throw new Error('Runtime PATH entry must be an absolute local directory');
    }
    const key = entry.toLowerCase();
    if (!distinct.has(key)) distinct.set(key, entry);
  }
  return Object.freeze([...distinct.values()]);
}

/** Returns whether the path starts at a drive letter, or at the root of a system without drives. */
export function isAbsoluteLocalPath(value: string): boolean {
  if (process.platform !== 'win32' && path.posix.isAbsolute(value)) return true;
  return path.win32.isAbsolute(value) && /^[a-z]:\\/i.test(path.win32.normalize(value));
}

export async function createLlamaConfigIsolation(): Promise<LlamaConfigIsolation> {
  const root = await createTemporaryDirectory('nuvikwork-llama-config-');
  const created = await lstat(root, { bigint: true });
  if (!created.isDirectory()) {
    throw new Error('Failed to create isolated llama.cpp configuration root');
  }
  let isDone = false;
  const cleanup = async (): Promise<void> => {
    if (isDone) return;
    try {
      const current = await lstat(root, { bigint: true });
      // Another program has put something else there, which is not ours to delete.
      if (current.isDirectory() && current.dev === created.dev && current.ino === created.ino) {
        await rm(root, { recursive: true, maxRetries: 3, retryDelay: 50 });
      }
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    isDone = true;
  };
  const environment = {
    APPDATA: path.join(root, 'appdata'),
    PROGRAMDATA: path.join(root, 'programdata'),
  };
  try {
    for (const directory of Object.values(environment)) await mkdir(directory, { mode: 0o700 });
  } catch (error) {
    await cleanup();
    throw error;
  }
  return { environment, cleanup };
}
