import {
  authorizationCodeSchema,
  type OpenPlatformErrorCode,
  openPlatformPaths,
} from '#shared/apps/open-platform.ts';
import type { AppViewAuthorization, AppViewCodeResult } from '#shared/apps/views.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { AuthorizationDiagnostic } from '#shared/rpc/authorization-diagnostic.ts';
import { OpenPlatformHttpError, readOpenPlatformBody } from './http-client.ts';
import type { OpenPlatformSession } from './sessions.ts';

/** The application in whose name a document may ask for codes. */
export interface AuthorizationTarget {
  /** The platform's id of the application. */
  readonly appId: string;
  readonly origin: string;
  readonly name: string;
  readonly iconUrl?: string;
}

/** Lets a page of the open platform try out applications that are not installed. */
interface TesterPermit {
  readonly origin: string;
  readonly assertCurrent: () => void;
}

/** A document that belongs to a page of ours. */
export interface AuthorizedDocument {
  readonly documentId: string;
  /** Names the page that has registered the document. */
  readonly senderId: string;
  /** Returns false once the document, its application or the identity is not the same any more. */
  readonly isCurrent: () => boolean;
  readonly release: () => void;
  readonly target?: AuthorizationTarget;
  readonly tester?: TesterPermit;
}

interface DocumentEntry extends AuthorizedDocument {
  readonly requests: Map<string, AbortController>;
  /** The applications that a tester has asked about. */
  readonly testedAppIds: Set<string>;
}

export type AuthorizationCodeMessage =
  | { readonly kind: 'authorization-code-available' }
  | {
      readonly kind: 'authorization-code' | 'authorization-code-cancel';
      readonly requestId: string;
      /** The application that a tester asks about. */
      readonly appId?: string;
    };

interface Deps {
  /** Returns undefined while the signed-in account has no open platform. */
  readonly readOrigin: () => string | undefined;
  readonly openSession: () => OpenPlatformSession;
}

const maxAnswerBytes = 16_384;
const refusal = Object.freeze({ ok: false, code: 'TARGET_INVALID' } as const);

/** A service of the platform has refused to issue a code. */
export class AuthorizationCodeTransportError extends OpenPlatformHttpError {
  constructor(code: OpenPlatformErrorCode, status?: number, cause?: unknown) {
    const httpStatus = status !== undefined && { httpStatus: status };
    const place = { source: 'platform', stage: 'authorization-code' };
    const diagnostic: AuthorizationDiagnostic = { ...place, code, ...httpStatus };
    super(code, { diagnostic, cause, ...(status !== undefined && { status }) });
  }
}

/**
 * Issues authorization codes to the documents of applications from the open platform. With such a code, the
 * application's own service learns from the platform who the user is.
 */
export class AuthorizationCodes {
  readonly #deps: Deps;
  readonly #documents = new Map<string, DocumentEntry>();
  /** Documents that still have to be released, because an earlier attempt has failed. */
  readonly #pendingRevocations = new Map<string, Set<DocumentEntry>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  registerStandardAppHttpDocument(document: AuthorizedDocument): void {
    for (const { senderId, documentId, isCurrent } of this.#documents.values()) {
      if (!isCurrent()) this.abortAuthorizationRequests(senderId, documentId);
    }
    this.#documents.set(document.documentId, {
      ...document,
      ...(document.target && { target: Object.freeze({ ...document.target }) }),
      requests: new Map(),
      testedAppIds: new Set(),
    });
  }

  /** Adds to what a document learns about its host whether it may ask for codes, and for which application. */
  withAuthorizationCode<Binding extends object>(
    documentId: string,
    binding: Binding,
  ): Binding & Partial<AppViewAuthorization> {
    try {
      const { tester, target } = this.#require(documentId);
      const origin = this.#deps.readOrigin();
      if (tester && tester.origin === origin) {
        tester.assertCurrent();
        return { ...binding, authorizationCode: true, authorizationTester: true };
      }
      if (!target || target.origin !== origin) return binding;
      const { appId, name, iconUrl } = target;
      const authorizationApp = { appId, name, ...(iconUrl && { iconUrl }) };
      return { ...binding, authorizationCode: true, authorizationApp };
    } catch {
      return binding;
    }
  }

  /** Returns the application in whose name the document may ask now. */
  readStandardAppAuthorizationTarget(documentId: string, appId?: string): AuthorizationTarget {
    const { tester, target, testedAppIds } = this.#require(documentId);
    const origin = this.#deps.readOrigin();
    if (tester && tester.origin === origin) {
      tester.assertCurrent();
      if (appId !== undefined) testedAppIds.add(appId);
      return { appId: appId ?? '', origin, name: appId ?? '' };
    }
    const isAsked = target && (appId === undefined || appId === target.appId);
    if (isAsked && target.origin === origin) return target;
    throw new OpenPlatformHttpError('authorization_target_invalid');
  }

  /** Answers a document. It never learns why it gets no code. */
  async handle(
    senderId: string,
    documentId: string,
    message: AuthorizationCodeMessage,
  ): Promise<AppViewCodeResult | boolean> {
    const entry = this.#documents.get(documentId);
    const isOwn = entry?.senderId === senderId;
    if (message.kind === 'authorization-code-cancel') {
      if (isOwn) entry.requests.get(message.requestId)?.abort();
      return isOwn;
    }
    const isQuestion = message.kind === 'authorization-code-available';
    if (!isOwn) return isQuestion ? false : refusal;
    try {
      if (!isQuestion) return await this.#issue(entry, message.requestId, message.appId);
      this.readStandardAppAuthorizationTarget(documentId);
      return true;
    } catch {
      return isQuestion ? false : refusal;
    }
  }

  async #issue(
    { documentId, requests }: DocumentEntry,
    requestId: string,
    appId: string | undefined,
  ): Promise<AppViewCodeResult> {
    const target = this.readStandardAppAuthorizationTarget(documentId, appId);
    if (!target.appId || requests.has(requestId))
      throw new OpenPlatformHttpError('invalid_request');
    const controller = new AbortController();
    requests.set(requestId, controller);
    try {
      // The document may be closed, or its application withdrawn, before the code arrives.
      const document = {
        assertCurrent: () => void this.readStandardAppAuthorizationTarget(documentId, appId),
      };
      const http = this.#deps.openSession().http.with(document);
      const request = {
        method: 'POST',
        path: openPlatformPaths.authorizationCode(target.appId),
        stage: 'authorization-code',
        signal: controller.signal,
      } as const;
      const answer = await http.send(request, async (response, signal) => {
        const body = await readAuthorizationResponse(response, signal);
        if (!response.ok) throw authorizationCodeHttpError(response.status, body);
        return authorizationCodeSchema.parse(body);
      });
      return { ok: true, code: answer.code, expiresIn: answer.expires_in };
    } finally {
      requests.delete(requestId);
    }
  }

  /** Ends what a document has asked for, and forgets it. */
  abortAuthorizationRequests(senderId: string, documentId: string): void {
    const entry = this.#documents.get(documentId);
    if (entry?.senderId !== senderId) return;
    this.#documents.delete(documentId);
    for (const controller of entry.requests.values()) controller.abort();
  }

  /** Closes the documents that act in the name of an application whose authorization was withdrawn. */
  revokeStandardAppAuthorization(appId: string, origin: string): void {
    const key = JSON.stringify([origin, appId]);
    const pending = this.#pendingRevocations.get(key) ?? new Set();
    for (const entry of this.#documents.values()) {
      const { target, tester, testedAppIds } = entry;
      const isTarget = target?.appId === appId && target.origin === origin;
      if (isTarget || (tester?.origin === origin && testedAppIds.has(appId))) pending.add(entry);
    }
    const failures: unknown[] = [];
    for (const entry of pending) {
      // Even a document that stays open gets no further code.
      this.abortAuthorizationRequests(entry.senderId, entry.documentId);
      try {
        entry.release();
        pending.delete(entry);
      } catch (error) {
        failures.push(error);
      }
    }
    if (pending.size > 0) this.#pendingRevocations.set(key, pending);
    else this.#pendingRevocations.delete(key);
    if (failures.length > 0) throw failures[0];
  }

  #require(documentId: string): DocumentEntry {
    const entry = this.#documents.get(documentId);
    if (entry?.isCurrent()) return entry;
    throw new OpenPlatformHttpError('authorization_target_invalid');
  }
}

/** Returns the JSON content of an answer, whatever its status. */
export async function readAuthorizationResponse(
  response: Response,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  if (!response.body) throw new AuthorizationCodeTransportError('invalid_response');
  const read = readOpenPlatformBody(response, maxAnswerBytes, signal);
  const bytes = await read.catch((error: unknown) => {
    const isTooLarge =
      error instanceof OpenPlatformHttpError && error.code === 'response_too_large';
    throw isTooLarge
      ? new AuthorizationCodeTransportError('invalid_response', response.status, error)
      : error;
  });
  const body = parseJson(new TextDecoder().decode(bytes));
  if (body !== undefined) return body;
  throw new AuthorizationCodeTransportError('invalid_response', response.status);
}

const codesByStatus: Readonly<Record<number, readonly OpenPlatformErrorCode[]>> = {
  400: ['invalid_request_body'],
  401: ['login_required'],
  403: ['access_denied', 'authorization_incomplete'],
  404: ['app_not_found'],
  503: ['identity_unavailable', 'storage_unavailable'],
};

export function authorizationCodeHttpError(
  status: number,
  body: unknown,
): AuthorizationCodeTransportError {
  const given = isRecord(body) ? body.code : undefined;
  const code = codesByStatus[status]?.find((known) => known === given) ?? 'http_error';
  return new AuthorizationCodeTransportError(code, status);
}

/** A web application that was opened in a window. */
export interface WebAppLaunch {
  readonly launchId: string;
  readonly windowId: string;
  readonly url: string;
  readonly target: Pick<AuthorizationTarget, 'appId' | 'origin' | 'name'>;
  /** Throws once the application may not run any more. */
  readonly assertCurrent: () => void;
}

/** Recognises the page of a launched web application when it calls the host. */
export function captureOpenPlatformWebSdkSource(
  findLaunch: (launchId: string) => WebAppLaunch | undefined,
  launchId: string,
  windowId: string,
  url: string,
) {
  const launch = findLaunch(launchId);
  if (launch?.windowId !== windowId) return undefined;
  const matchesDocument = (address: string): boolean => {
    const [given, expected] = [address, launch.url].map(readDocumentAddress);
    return given !== undefined && given === expected;
  };
  if (!matchesDocument(url)) return undefined;
  return {
    ...launch.target,
    revision: launchId,
    matchesDocument,
    assertCurrent(): void {
      if (findLaunch(launchId) !== launch) throw new OpenPlatformHttpError('caller_changed');
      launch.assertCurrent();
    },
  };
}

/** Returns the address without its fragment, or undefined unless it is a plain HTTPS address. */
function readDocumentAddress(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const url = new URL(address);
  if (url.protocol !== 'https:' || url.username || url.password) return undefined;
  url.hash = '';
  return url.href;
}
