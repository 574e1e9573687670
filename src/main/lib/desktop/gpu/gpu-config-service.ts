import { readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { retryFileOperationSync } from '#main/lib/system/retry-file-operation.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  DEFAULT_GPU_CONFIG_FILE_NAME,
  type GraphicsAdapter,
  parseGpuBlacklist,
} from './gpu-blacklist.ts';
import { emptyGpuState, type GpuRecoveryState, parseGpuState } from './gpu-state.ts';

const maxFileSize = 128 * 1024;

/** What the user, or somebody who helps them, has set for this computer. */
export interface GpuConfig {
  enabled: boolean;
  blacklist: GraphicsAdapter[];
  blacklistSource: 'bundled' | 'local-config';
  /** Another one than before makes the application forget its bad experiences. */
  recoveryResetToken?: string;
}

interface Deps {
  /** The user-data directory of the device. */
  directory: string;
  blacklist: GraphicsAdapter[];
  fileName?: string;
  log: Pick<CategoryLogger, 'warn'>;
}

/** The two files of the graphics settings: the one people edit, and what launches tell each other. */
export class WindowsGpuConfigService {
  readonly configPath: string;
  readonly statePath: string;
  readonly #deps: Deps;

  constructor(deps: Deps) {
    const { directory, fileName = DEFAULT_GPU_CONFIG_FILE_NAME } = deps;
    this.#deps = deps;
    this.configPath = path.join(directory, fileName);
    this.statePath = path.join(directory, 'diagnostics', 'windows-gpu-state.json');
  }

  /** Never fails: what cannot be understood counts as not set. */
  readLocalConfigSync(): GpuConfig {
    const { blacklist, log } = this.#deps;
    const config: GpuConfig = { enabled: true, blacklist, blacklistSource: 'bundled' };
    const stored = this.#read(this.configPath, 'GPU local file could not be read; using defaults');
    if (stored === undefined) return config;
    if (!isRecord(stored)) {
      log.warn('GPU local configuration must be an object');
      return config;
    }
    if (stored.schemaVersion !== undefined && stored.schemaVersion !== 1) {
      log.warn('GPU local configuration version is not supported');
      return config;
    }
    const { enabled = true, recoveryResetToken: token } = stored;
    if (typeof enabled === 'boolean') config.enabled = enabled;
    else log.warn('GPU enabled must be a boolean');
    if (Object.hasOwn(stored, 'blacklist')) {
      const local = parseGpuBlacklist(stored.blacklist);
      if (local) Object.assign(config, { blacklist: local, blacklistSource: 'local-config' });
      else log.warn('GPU local blacklist is invalid; using bundled rules');
    }
    if (typeof token === 'string' && token.length > 0 && token.length <= 128) {
      config.recoveryResetToken = token;
    } else if (token !== undefined) log.warn('GPU recovery token is invalid');
    return config;
  }

  /** Holds from the next launch on. Everything else in the file stays. */
  setEnabledSync(enabled: boolean): GpuConfig {
    let stored: unknown = {};
    try {
      stored = readSmallJson(this.configPath);
    } catch (error) {
      if (errorCode(error) === 'GPU_FILE_INVALID') throw new CodedError('GPU_CONFIG_INVALID');
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    if (!isRecord(stored)) throw new CodedError('GPU_CONFIG_INVALID');
    if ((stored.schemaVersion ?? 1) !== 1) throw new CodedError('GPU_CONFIG_VERSION_UNSUPPORTED');
    writeAtomically(
      this.configPath,
      JSON.stringify({ ...stored, schemaVersion: 1, enabled }, null, 2),
    );
    return this.readLocalConfigSync();
  }

  /** Never fails: experiences that cannot be trusted are forgotten. */
  readStateSync(): GpuRecoveryState {
    const { log } = this.#deps;
    const stored = this.#read(this.statePath, 'GPU recovery state could not be read');
    const state = parseGpuState(stored);
    if (!state && stored !== undefined) {
      log.warn('GPU recovery state is invalid; discarding untrusted failure counts');
    }
    return state ?? emptyGpuState();
  }

  updateStateSync(update: (state: GpuRecoveryState) => GpuRecoveryState): GpuRecoveryState {
    const current = this.readStateSync();
    const next = parseGpuState(update(structuredClone(current)));
    if (!next) throw new CodedError('GPU_STATE_INVALID');
    const text = JSON.stringify(next);
    if (text !== JSON.stringify(current)) writeAtomically(this.statePath, text);
    return next;
  }

  #read(file: string, complaint: string): unknown {
    try {
      return readSmallJson(file);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') this.#deps.log.warn(complaint, { file, error });
      return undefined;
    }
  }
}

function readSmallJson(file: string): unknown {
  const facts = statSync(file);
  if (!facts.isFile() || facts.size > maxFileSize) throw new CodedError('GPU_FILE_INVALID');
  return JSON.parse(readFileSync(file, 'utf8'));
}

function writeAtomically(file: string, contents: string): void {
  retryFileOperationSync(() => writeClaimFileSync(file, `${contents}\n`, { assertCurrent() {} }));
}
