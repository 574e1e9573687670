import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, renameSync, statSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { retryFileOperationSync } from '#platform/system/retry-file-operation.ts';
import { CodedError, errorCode, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  DEFAULT_GPU_CONFIG_FILE_NAME,
  type GraphicsAdapter,
  parseGpuBlacklist,
} from './gpu-blacklist.ts';
import { emptyGpuState, type GpuRecoveryState, parseGpuState } from './gpu-state.ts';

const maxFileSize = 128 * 1024;
const maxDeviceSaveAttempts = 3;
const exclusiveWrite = { flag: 'wx', mode: 0o600, flush: true };

/** The GPU settings that the user or support staff made for this computer. */
export interface GpuConfig {
  enabled: boolean;
  blacklist: GraphicsAdapter[];
  blacklistSource: 'bundled' | 'local-config';
  /** A new token clears the recorded GPU failures. */
  recoveryResetToken?: string;
}

interface Deps {
  /** The user-data directory of the device. */
  directory: string;
  blacklist: GraphicsAdapter[];
  fileName?: string;
  /** Defaults to the console, because the guard runs before the log files exist. */
  log?: Pick<CategoryLogger, 'warn'>;
}

/** Reads and writes the GPU configuration file, which people edit, and the recovery state of earlier launches. */
export class WindowsGpuConfigService {
  readonly configPath: string;
  readonly statePath: string;
  readonly #blacklist: GraphicsAdapter[];
  readonly #log: Pick<CategoryLogger, 'warn'>;

  constructor({
    directory,
    blacklist,
    fileName = DEFAULT_GPU_CONFIG_FILE_NAME,
    log = console,
  }: Deps) {
    this.#blacklist = blacklist;
    this.#log = log;
    this.configPath = path.join(directory, fileName);
    this.statePath = path.join(directory, 'diagnostics', 'windows-gpu-state.json');
  }

  /** Returns the effective configuration. Invalid values are logged and replaced by their defaults. */
  readLocalConfigSync(): GpuConfig {
    const log = this.#log;
    const blacklist = structuredClone(this.#blacklist);
    const config: GpuConfig = { enabled: true, blacklist, blacklistSource: 'bundled' };
    const stored = this.#read(this.configPath);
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

  /** Stores the setting for the next launch and keeps all other fields of the file. */
  setEnabledSync(enabled: boolean): GpuConfig {
    let stored: unknown = {};
    try {
      stored = readSmallJson(this.configPath);
    } catch (error) {
      if (hasErrorCode(error, 'GPU_FILE_INVALID')) throw new CodedError('GPU_CONFIG_INVALID');
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    if (!isRecord(stored)) throw new CodedError('GPU_CONFIG_INVALID');
    if ((stored.schemaVersion ?? 1) !== 1) throw new CodedError('GPU_CONFIG_VERSION_UNSUPPORTED');
    const config = { ...stored, schemaVersion: 1, enabled };
    replaceFileSync(this.configPath, `${JSON.stringify(config, null, 2)}\n`);
    return this.readLocalConfigSync();
  }

  /** Returns the recovery state, or the empty state if the file is missing or invalid. */
  readStateSync(): GpuRecoveryState {
    const stored = this.#read(this.statePath);
    const state = parseGpuState(stored);
    if (!state && existsSync(this.statePath)) {
      this.#log.warn('GPU recovery state is invalid; discarding untrusted failure counts');
    }
    return state ?? emptyGpuState();
  }

  /** Applies `update` to the stored state. Throws `GPU_STATE_INVALID` for an invalid result. */
  updateStateSync(update: (state: GpuRecoveryState) => GpuRecoveryState): GpuRecoveryState {
    const current = this.readStateSync();
    const next = validateState(update(structuredClone(current)));
    const text = JSON.stringify(next);
    if (text !== JSON.stringify(current)) replaceFileSync(this.statePath, `${text}\n`);
    return next;
  }

  /**
   * Stores the list of adapters without blocking the process. Returns false once `canCommit` does, and starts
   * again if another update has changed the state in the meantime.
   */
  async updateDevices(
    devices: GpuRecoveryState['devices'],
    canCommit: () => boolean,
  ): Promise<boolean> {
    for (let attempt = 0; attempt < maxDeviceSaveAttempts; attempt += 1) {
      if (!canCommit()) return false;
      const current = this.readStateSync();
      const next = validateState({ ...current, devices });
      const temporary = temporaryPathFor(this.statePath);
      try {
        await mkdir(path.dirname(temporary), { recursive: true });
        await writeFile(temporary, `${JSON.stringify(next)}\n`, exclusiveWrite);
        if (!canCommit()) return false;
        // Nothing is awaited between this comparison and the rename, so no update can be lost.
        if (JSON.stringify(this.readStateSync()) !== JSON.stringify(current)) continue;
        retryFileOperationSync(() => renameSync(temporary, this.statePath));
        return true;
      } finally {
        await rm(temporary, { force: true });
      }
    }
    throw new CodedError('GPU_STATE_CHANGED_DURING_DEVICE_SAVE');
  }

  /** Creates a default configuration file for people to edit, unless there is one. Never throws. */
  async ensureTemplate(): Promise<void> {
    const template = JSON.stringify({ schemaVersion: 1, enabled: true }, null, 2);
    try {
      await mkdir(path.dirname(this.configPath), { recursive: true });
      await writeFile(this.configPath, `${template}\n`, exclusiveWrite);
    } catch (error) {
      if (errorCode(error) === 'EEXIST' && existsSync(this.configPath)) return;
      this.#log.warn('GPU configuration template could not be created', { error });
    }
  }

  #read(file: string): unknown {
    try {
      return readSmallJson(file);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        this.#log.warn('GPU local file could not be read; using defaults', { file, error });
      }
      return undefined;
    }
  }
}

function validateState(value: unknown): GpuRecoveryState {
  const state = parseGpuState(value);
  if (!state) throw new CodedError('GPU_STATE_INVALID');
  return state;
}

function readSmallJson(file: string): unknown {
  const stats = statSync(file);
  if (!stats.isFile() || stats.size > maxFileSize) throw new CodedError('GPU_FILE_INVALID');
  return JSON.parse(readFileSync(file, 'utf8'));
}

function temporaryPathFor(file: string): string {
  return `${file}.${randomUUID()}.tmp`;
}
