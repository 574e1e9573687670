import { CodedError } from '#shared/errors.ts';
import type { TokenProviderFactory } from './token-providers.ts';

interface Deps {
  getToken: (signal?: AbortSignal) => Promise<string | null>;
  recoverToken: (rejected: string, signal?: AbortSignal) => Promise<string | null>;
  /** Returns the origins of the product's own services. */
  getTrustedOrigins: () => readonly string[];
}

/**
 * Creates the provider that sends the account's own token. It serves only connectors of the product: anybody can write
 * a configuration that names this provider.
 */
export function createAccountTokenProvider({
  getToken,
  recoverToken,
  getTrustedOrigins,
}: Deps): TokenProviderFactory {
  return (context) => ({
    async getToken({ signal, rejected }) {
      const { url = '' } = context?.config ?? {};
      if (!URL.canParse(url) || !getTrustedOrigins().includes(new URL(url).origin)) {
        throw new CodedError('IDENTITY_GATEWAY_CONFIG_INVALID');
      }
      await context?.assertCurrent();
      const token = await (rejected === undefined
        ? getToken(signal)
        : recoverToken(rejected, signal));
      await context?.assertCurrent();
      return token;
    },
  });
}
