import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Each function returns the offset in `memory` of a text that ends with a zero byte. */
interface AuthModuleExports {
  memory: { buffer: ArrayBuffer };
  accountId: () => number;
  secretKey: () => number;
}

/** Reads the "legacy" HTTP-DNS account from the WebAssembly module that a deployment may package. */
export class AuthModule {
  readonly #file: string;
  readonly #log: CategoryLogger;
  #exports: AuthModuleExports | undefined;

  constructor({ file, log }: { file: string; log: CategoryLogger }) {
    this.#file = file;
    this.#log = log;
  }

  /** Returns "accountId:secretKey", or undefined if no module is packaged. Throws if it is broken. */
  readAccount(): string | undefined {
    if (!this.#exports && !existsSync(this.#file)) return undefined;
    const { memory, accountId, secretKey } = this.#ensureLoaded();
    const read = (offset: number): string => {
      const bytes = Buffer.from(memory.buffer, offset);
      return bytes.toString('utf8', 0, bytes.indexOf(0));
    };
    return `${read(accountId())}:${read(secretKey())}`;
  }

  #ensureLoaded(): AuthModuleExports {
    if (this.#exports) return this.#exports;
    this.#log.info('Loading dovri-auth-wasm', { path: this.#file });
    try {
      const { exports } = new WebAssembly.Instance(
        new WebAssembly.Module(readFileSync(this.#file)),
      );
      this.#exports = exports as unknown as AuthModuleExports;
    } catch (error) {
      this.#log.error('Failed to load dovri-auth-wasm', error);
      throw error;
    }
    this.#log.info('dovri-auth-wasm loaded successfully');
    return this.#exports;
  }
}

let authModule: AuthModule | undefined;

export function getAuthModule(): AuthModule {
  authModule ??= new AuthModule({
    file: path.join(applicationDirectory(), 'resources/dovri-auth.wasm'),
    log: createCategoryLogger('AuthModule'),
  });
  return authModule;
}
