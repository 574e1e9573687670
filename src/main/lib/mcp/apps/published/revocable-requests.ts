import { assertLocalIdentityScope, captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** Identifies the tool result that a view belongs to, and what the view asks for. */
export interface McpAppRequest {
  subChatId: string;
  toolCallId: string;
  sourceMessageId?: string;
  presentationKey: string;
  uri?: string;
  toolName?: string;
  arguments?: Record<string, unknown>;
}

/** The connector revision that produced a tool result. */
export interface McpAppArtifact {
  serverName: string;
  contentHash: string;
}

export interface RevocationSources {
  /** Changes whenever the connectors are restarted as a whole. */
  getGeneration: () => number;
  onGenerationChanged: (listener: () => void) => Dispose;
  onPoolChanged: (listener: () => void) => Dispose;
  /** Returns the artifact of the stored tool result, while both exist. */
  findArtifact: (request: McpAppRequest) => McpAppArtifact | undefined;
  /** Returns the content hash of the connected client of that name, if there is one. */
  getConnectedContentHash: (scope: LocalIdentityScope, serverName: string) => string | undefined;
}

const maxRequests = 64;
const timeoutMs = 120_000;

/** Runs the requests of views, and aborts each as soon as its tool result or its connector has changed. */
export class RevocableMcpAppRequests {
  readonly #sources: RevocationSources;
  readonly #inFlight = new Map<string, AbortController>();
  readonly #revoked = new Set<string>();

  constructor(sources: RevocationSources) {
    this.#sources = sources;
  }

  /** Aborts the request and refuses it from now on. */
  revoke(request: McpAppRequest): void {
    const key = keyOf(request);
    this.#revoked.add(key);
    this.#inFlight.get(key)?.abort(revoked());
  }

  async runRevocableMcpAppRequest<Result>(
    request: McpAppRequest,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const key = keyOf(request);
    const isFull = this.#inFlight.size >= maxRequests;
    if (this.#revoked.has(key) || this.#inFlight.has(key) || isFull) throw revoked();
    const sources = this.#sources;
    const scope = captureLocalIdentityScope();
    const generation = sources.getGeneration();
    const controller = new AbortController();
    const signal = AbortSignal.any([controller.signal, AbortSignal.timeout(timeoutMs)]);
    const isSameRuntime = (): boolean => {
      try {
        assertLocalIdentityScope(scope);
        return sources.getGeneration() === generation;
      } catch {
        return false;
      }
    };
    const isSameConnector = (): boolean => {
      const artifact = sources.findArtifact(request);
      return (
        artifact !== undefined &&
        sources.getConnectedContentHash(scope, artifact.serverName) === artifact.contentHash
      );
    };
    const abortUnless = (check: () => boolean) => (): void => {
      if (!check()) controller.abort(revoked());
    };
    this.#inFlight.set(key, controller);
    const unsubscribe = [
      sources.onGenerationChanged(abortUnless(isSameRuntime)),
      sources.onPoolChanged(abortUnless(() => isSameRuntime() && isSameConnector())),
    ];
    try {
      signal.throwIfAborted();
      const result = await work(signal);
      signal.throwIfAborted();
      assertLocalIdentityScope(scope);
      if (sources.getGeneration() !== generation) throw revoked();
      return result;
    } finally {
      this.#inFlight.delete(key);
      disposeAll(unsubscribe);
      controller.abort();
    }
  }
}

const keyOf = (request: McpAppRequest): string => canonicalJson(request);

export const revoked = (): CodedError => new CodedError('REVOKED');
