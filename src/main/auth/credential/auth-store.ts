import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { AuthError, type AuthErrorCode } from '#main/auth/auth-error.ts';
import { syncDirectory, writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type DeploymentEnvironment,
  resolveNonProductionEnvironmentStrategy,
} from '#shared/profile/deployments.ts';
import { type AuthData, authDataSchema } from './credential.ts';

interface AuthStoreDeps {
  file: string;
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  log: CategoryLogger;
}

/** Each deployment keeps its own sign-in, so that trying out another one ends none. */
export function resolveAuthStoragePath(
  directory: string,
  environment: DeploymentEnvironment,
  loginOrigin = '',
): string {
  const strategy = resolveNonProductionEnvironmentStrategy(environment);
  const scope = strategy?.isolation(loginOrigin).authScope;
  return path.join(directory, scope ? `auth.${scope}.dat` : 'auth.dat');
}

/** The stored sign-in. It never lies on the disk in the clear. */
export class AuthStore {
  readonly #deps: AuthStoreDeps;

  constructor(deps: AuthStoreDeps) {
    this.#deps = deps;
  }

  /** Undefined when nobody is signed in, and when the file is of no use any more. */
  async load(): Promise<AuthData | undefined> {
    const { file, secrets, log } = this.#deps;
    try {
      const bytes = await readFile(file);
      return authDataSchema.parse(parseJson(secrets().decrypt(bytes)));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        log.error('Failed to load auth data', { file, error: errorMessage(error) });
      }
      return undefined;
    }
  }

  async save(record: AuthData): Promise<void> {
    const { file, secrets } = this.#deps;
    const bytes = await failAs('IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE', () =>
      secrets().encrypt(JSON.stringify(record)),
    );
    await failAs('AUTH_STORAGE_FAILED', async () => {
      await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(file, bytes);
      await this.#removePlainFile();
    });
  }

  async clear(): Promise<void> {
    const { file, log } = this.#deps;
    await failAs('AUTH_CREDENTIAL_DELETE_FAILED', async () => {
      // One that stays is no reason to keep the other.
      const removals = [rm(file, { force: true }), this.#removePlainFile()];
      const failed = (await Promise.allSettled(removals)).filter(
        (removal) => removal.status === 'rejected',
      );
      for (const { reason } of failed) {
        log.error('Failed to remove auth file', { file, error: errorMessage(reason) });
      }
      await syncDirectory(path.dirname(file));
      if (failed[0]) throw failed[0].reason;
    });
  }

  /** Early releases kept the sign-in readable beside the encrypted file. */
  async #removePlainFile(): Promise<void> {
    await rm(`${this.#deps.file}.json`, { force: true });
  }
}

async function failAs<Value>(code: AuthErrorCode, work: () => Value | Promise<Value>) {
  try {
    return await work();
  } catch (cause) {
    throw new AuthError(code, errorMessage(cause), { cause });
  }
}
