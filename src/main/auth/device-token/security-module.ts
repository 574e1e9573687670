import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';

/** The part of the native security module that identifies the device. */
export interface SecurityModule {
  isAvailable(): boolean;
  /** Returns a status code; 0 means success. */
  initZuvo(flag: number): number;
  getZuvoToken(flag: number): { token?: string };
  /** Returns the values, by header, that tell a service which device calls. */
  getFactors(request: {
    api: string;
    data: string;
    reportFailure?: boolean;
  }): SecurityFactors | Promise<SecurityFactors>;
}

type SecurityFactors = Readonly<Record<string, string | undefined>>;

const supportedPlatforms = new Set(['win32', 'darwin', 'openharmony']);

/**
 * Creates our substitute for the native module, on the platforms that have one. Its token is a random value
 * kept in `tokenFile`: it tells installations apart but attests nothing about the device.
 */
export function createSecurityModule(platform: string, tokenFile: string): SecurityModule {
  const readToken = (): string | undefined =>
    existsSync(tokenFile) ? readFileSync(tokenFile, 'utf8') : undefined;
  return {
    isAvailable: () => supportedPlatforms.has(platform),
    initZuvo() {
      if (existsSync(tokenFile)) return 0;
      writeFileSync(tokenFile, randomBytes(32).toString('base64url'), { mode: 0o600 });
      return 0;
    },
    getZuvoToken: () => ({ token: readToken() }),
    getFactors: () => ({ 'x-zvt': readToken() }),
  };
}
