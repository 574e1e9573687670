import { existsSync, lstatSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { AuthError } from '#main/auth/auth-error.ts';
import {
  createLocalIdentityDescriptor,
  deriveLocalIdentityKey,
  type LocalIdentityAuthorities,
} from '#main/auth/identity/identity-key.ts';
import { syncDirectory, writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type BrowserLoginDeployment,
  type DeploymentEnvironment,
  resolveNonProductionEnvironmentStrategy,
} from '#shared/profile/deployments.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type AuthData, isValidAuthData, parseAuthData } from './credential.ts';
import type { IdentityEncryptionProvider } from './identity-safe-storage.ts';
import { canRestoreBrowserLoginContext, isValidTelkRunBusinessContext } from './login-context.ts';

export interface AuthStoreDeps {
  file: string;
  encryption: IdentityEncryptionProvider;
  deployment: () => BrowserLoginDeployment | undefined;
  authorities: () => LocalIdentityAuthorities;
  /** Returns the API origin of records that name none. */
  defaultAuthority: () => string;
  /** Called once a schema 2 record is visible on disk. */
  onPublished?: (record: AuthData) => void;
  /** Whether the file in which earlier releases left the credential unencrypted may be read. */
  readsPlaintext?: boolean;
  platform?: NodeJS.Platform;
  writeFile?: typeof writeFileAtomic;
  log: CategoryLogger;
}

type UpgradeIdentityCandidate =
  | { kind: 'signed_out' | 'invalid' }
  | { kind: 'authenticated'; identityKey: string };

const AUTH_FILE_NAME = 'auth.dat';
/** On Windows, a virus scanner may briefly lock the file that is being replaced. */
const windowsRetry = { delaysMs: [20, 50, 100, 200], codes: ['EBUSY', 'EPERM', 'EACCES'] };

/** Returns the credential file. Each environment has its own, so that their tokens never mix. */
export function resolveAuthStoragePath(
  directory: string,
  environment: DeploymentEnvironment,
  loginOrigin = '',
): string {
  const strategy = resolveNonProductionEnvironmentStrategy(environment);
  const scope = strategy?.isolation(loginOrigin).authScope;
  return path.join(directory, AUTH_FILE_NAME.replace('.dat', scope ? `.${scope}.dat` : '.dat'));
}

/** Stores the credential, always encrypted. */
export class AuthStore {
  readonly #deps: AuthStoreDeps;
  /** Early releases kept the credential unencrypted in this file. */
  readonly #plaintextFile: string;
  readonly #isProduction: boolean;
  #isKeyMissing = false;

  constructor(deps: AuthStoreDeps) {
    this.#deps = deps;
    this.#plaintextFile = `${deps.file}.json`;
    this.#isProduction = path.basename(deps.file) === AUTH_FILE_NAME;
  }

  getPath(): string {
    return this.#deps.file;
  }

  isEncryptionAvailable(): boolean {
    return this.#deps.encryption.isEncryptionAvailable();
  }

  /** Whether the last `load` found a credential whose key is unavailable, such as in a locked keyring. */
  get isKeyMissing(): boolean {
    return this.#isKeyMissing;
  }

  /** Returns undefined if there is no credential or it cannot be read. Never throws. */
  async load(defaultAuthority = this.#deps.defaultAuthority): Promise<AuthData | undefined> {
    const { file, log } = this.#deps;
    const wasKeyMissing = this.#isKeyMissing;
    this.#isKeyMissing = false;
    try {
      const isEncrypted = existsSync(file) && this.isEncryptionAvailable();
      if (!isEncrypted) return await this.#loadPlaintext(defaultAuthority);
      const text = this.#decrypt(await readFile(file), wasKeyMissing);
      return text === undefined ? undefined : parseAuthData(parseJson(text), defaultAuthority);
    } catch (error) {
      log.error('Failed to load auth data', { file, error: errorMessage(error) });
      return undefined;
    }
  }

  /** Replaces the credential. If it throws, the previous one is still in place. */
  async save(record: AuthData): Promise<void> {
    const { file, encryption, onPublished } = this.#deps;
    if (!this.#isStorable(record)) {
      throw new AuthError('AUTH_STORAGE_FAILED', 'The credential does not match the deployment');
    }
    const bytes = encryption.encryptString(JSON.stringify(record));
    try {
      await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
      const isWebIdentity = record.schemaVersion === 3 || isBusinessRecord(record);
      await this.#writeAtomic(bytes, isWebIdentity ? '.web-auth-' : '.auth-');
    } catch (cause) {
      throw new AuthError('AUTH_STORAGE_FAILED', errorMessage(cause), { cause });
    }
    if (record.schemaVersion === 2) onPublished?.(record);
    await this.#remove(this.#plaintextFile);
  }

  /** Deletes both credential files. The cause of its error lists every failure. */
  async clear(): Promise<void> {
    const files = [this.#deps.file, this.#plaintextFile].filter((file) => existsSync(file));
    const failures = (await Promise.all(files.map((file) => this.#remove(file)))).flat();
    if (failures.length < files.length) {
      await syncDirectory(path.dirname(this.#deps.file)).catch((error) => failures.push(error));
    }
    if (failures.length === 0) return;
    const cause = new AggregateError(failures);
    throw new AuthError('AUTH_CREDENTIAL_DELETE_FAILED', errorMessage(failures[0]), { cause });
  }

  /** Removes a production credential that cannot be decrypted, so that the next start is signed out. */
  async clearUnreadableSession(): Promise<void> {
    if (this.#isProduction) await this.clear();
  }

  /** Returns the identity that the stored credential belongs to, without signing in. */
  async readUpgradeIdentityCandidate(
    defaultAuthorityOrigin: string,
  ): Promise<UpgradeIdentityCandidate> {
    const { file, authorities } = this.#deps;
    if (!this.#isProduction) {
      const productionFile = path.join(path.dirname(file), AUTH_FILE_NAME);
      const production = new AuthStore({ ...this.#deps, file: productionFile });
      const candidate = await production.readUpgradeIdentityCandidate(serviceOrigins.api);
      if (candidate.kind !== 'signed_out') return candidate;
    }
    const states = [file, this.#plaintextFile].map(inspectFile);
    if (states.includes('unsafe')) return { kind: 'invalid' };
    if (!states.includes('regular')) return { kind: 'signed_out' };
    if (states[0] === 'regular' && !this.isEncryptionAvailable()) return { kind: 'invalid' };
    const record = await this.load(() => defaultAuthorityOrigin);
    const identityKey =
      record && deriveLocalIdentityKey(createLocalIdentityDescriptor(record), authorities());
    return identityKey ? { kind: 'authenticated', identityKey } : { kind: 'invalid' };
  }

  #isStorable(record: AuthData): boolean {
    if (!isValidAuthData(record)) return false;
    if (!isBusinessRecord(record)) return true;
    const { endpoints, oauthClientId, oauthRedirectUri } = record;
    const deployment = this.#deps.deployment();
    // Earlier releases recorded neither the login method nor the redirect URI.
    return record.loginMethod === undefined
      ? canRestoreBrowserLoginContext('standard', endpoints, deployment)
      : isValidTelkRunBusinessContext(endpoints, oauthClientId, oauthRedirectUri, deployment);
  }

  #decrypt(bytes: Uint8Array, wasKeyMissing: boolean): string | undefined {
    try {
      return this.#deps.encryption.decryptString(bytes);
    } catch (error) {
      this.#isKeyMissing = hasErrorCode(error, 'SECRET_KEY_UNAVAILABLE');
      if (this.#isKeyMissing && wasKeyMissing) return undefined;
      this.#deps.log.error('Failed to decrypt auth.dat', { error: errorMessage(error) });
      return undefined;
    }
  }

  async #loadPlaintext(defaultAuthority: () => string): Promise<AuthData | undefined> {
    const { readsPlaintext = false } = this.#deps;
    if (!readsPlaintext || !this.#isProduction || !existsSync(this.#plaintextFile))
      return undefined;
    const text = await readFile(this.#plaintextFile, 'utf8');
    const record = parseAuthData(parseJson(text), defaultAuthority);
    // No release wrote these kinds unencrypted, so such a file is not ours.
    return record.schemaVersion === 3 || isBusinessRecord(record) ? undefined : record;
  }

  async #writeAtomic(bytes: Uint8Array, temporaryPrefix: string): Promise<void> {
    const { file, platform = process.platform, writeFile = writeFileAtomic } = this.#deps;
    for (const pause of platform === 'win32' ? windowsRetry.delaysMs : []) {
      try {
        return await writeFile(file, bytes, { temporaryPrefix });
      } catch (error) {
        if (!windowsRetry.codes.includes(errorCode(error) ?? '')) throw error;
        await delay(pause);
      }
    }
    await writeFile(file, bytes, { temporaryPrefix });
  }

  /** Returns the failures instead of throwing them. */
  async #remove(file: string): Promise<unknown[]> {
    try {
      await rm(file, { force: true });
      return [];
    } catch (error) {
      this.#deps.log.error('Failed to remove auth file', { file, error: errorMessage(error) });
      return [error];
    }
  }
}

function isBusinessRecord({ endpoints }: AuthData): boolean {
  return endpoints.protocol === 'native-oauth-iam-business';
}

function inspectFile(file: string): 'missing' | 'regular' | 'unsafe' {
  try {
    const stats = lstatSync(file);
    return stats.isFile() && stats.nlink === 1 ? 'regular' : 'unsafe';
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'missing' : 'unsafe';
  }
}
