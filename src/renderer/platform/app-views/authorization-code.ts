import type { AppViewAuthorization } from '#shared/apps/views.ts';
import { RPC_INVALID_PARAMS, RpcError } from '#shared/embedded-apps/errors.ts';
import type { ViewContext } from './view-binding.ts';

interface Options {
  readonly documentId: string;
  readonly registration: Partial<AppViewAuthorization>;
  readonly isDocumentCurrent: () => boolean;
  /** Asks the user. Throws if the answer is no. */
  readonly confirm: (request: {
    documentId: string;
    appId: string;
    name: string;
    signal: AbortSignal;
  }) => Promise<void>;
  readonly fetchCode: (request: {
    documentId: string;
    appId: string;
    signal: AbortSignal;
  }) => Promise<string>;
}

export type AuthorizationCodeOptions = Omit<Options, 'documentId' | 'isDocumentCurrent'>;

/** Gives a document the codes with which its server learns who the user is. */
export class AuthorizationCodeOwner {
  readonly #options: Options;
  readonly #lifetime = new AbortController();

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns nothing for a document that is not registered for authorization codes. */
  static create(options: Options): AuthorizationCodeOwner | undefined {
    const { authorizationCode, authorizationApp, authorizationTester } = options.registration;
    const isRegistered = authorizationCode === true && (authorizationApp || authorizationTester);
    return isRegistered ? new AuthorizationCodeOwner(options) : undefined;
  }

  authorize({ binding }: Pick<ViewContext, 'binding'>): boolean {
    const { documentId, isDocumentCurrent } = this.#options;
    return binding.documentId === documentId && isDocumentCurrent();
  }

  async issue(appId: unknown, context: ViewContext): Promise<string> {
    const { documentId, registration, confirm, fetchCode } = this.#options;
    const { authorizationApp, authorizationTester } = registration;
    const signal = AbortSignal.any([context.signal, this.#lifetime.signal]);
    const assertCurrent = (): void => {
      signal.throwIfAborted();
      context.assertCurrent();
    };
    assertCurrent();
    const isAllowed = authorizationTester || appId === authorizationApp?.appId;
    if (typeof appId !== 'string' || !appId || !isAllowed) {
      const data = { code: 'INVALID_PARAMS' };
      throw new RpcError(RPC_INVALID_PARAMS, 'The authorization is for another application', data);
    }
    const name = authorizationTester ? appId : authorizationApp!.name;
    await confirm({ documentId, appId, name, signal });
    assertCurrent();
    const code = await fetchCode({ documentId, appId, signal });
    assertCurrent();
    return code;
  }

  dispose(): void {
    this.#lifetime.abort();
  }
}
