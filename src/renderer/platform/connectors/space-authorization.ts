/** How a member of a collaboration space starts to authorise a connector, as the space service sends it. */
export interface AuthorizationStart {
  /** "oauth" or another way to sign in. */
  kind: string;
  /** Present if the user already has a usable connection. */
  connection_id?: string;
  /** The sign-in to open, for "oauth" without a connection. */
  session?: unknown;
  /** True lets the sign-in register the application as a client by itself. */
  automatic_registration?: boolean;
  /** The version that the completion must expect. */
  version: number;
  nonce: string;
}

interface CompletionRequest {
  expected_version: number;
  nonce: string;
  connection_id?: string;
}

interface Deps {
  /** Opens the sign-in window and resolves to the id of the new connection. */
  authorizeOAuth: (
    session: unknown,
    options: { automaticRegistration: boolean; signal: AbortSignal },
  ) => Promise<string>;
  /** Tells the space service about the connection, for the space and the agent that the panel shows. */
  completeMarketConnectorAuthorization: (
    connectorKey: string,
    request: CompletionRequest,
    signal: AbortSignal,
  ) => Promise<unknown>;
  /** Forgets the panel's list at once, and reloads it. */
  panel: { reset: () => void; reload: () => Promise<void> };
  onChanged: (state: PanelState) => void;
}

interface PanelState {
  isBusy: boolean;
  /** The HTTP status of the last failure. 0 stands for a failure without one. */
  errorStatus?: number;
}

/** Authorises the connectors that an agent of a space needs, one at a time. */
export class SpaceConnectorAuthorization {
  readonly #deps: Deps;
  #current: AbortController | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Runs an action of the panel. It is ignored while another one runs. */
  async runConnectorAuthorizationAction(
    action: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    if (this.#current) return;
    const controller = new AbortController();
    const { signal } = controller;
    this.#current = controller;
    this.#deps.onChanged({ isBusy: true });
    let errorStatus: number | undefined;
    try {
      await action(signal);
    } catch (error) {
      errorStatus = await this.#settleFailure(error, signal);
    } finally {
      // An action that was aborted may end after the next one has started.
      if (this.#current === controller) {
        this.#current = undefined;
        this.#deps.onChanged({ isBusy: false, errorStatus });
      }
    }
  }

  /** Ends the running action, for example because the panel closes. */
  abort(): void {
    const running = this.#current;
    if (!running) return;
    this.#current = undefined;
    running.abort();
    this.#deps.onChanged({ isBusy: false });
  }

  /** Signs in to the connector, if the user has no connection yet, and tells the space service. */
  async authorizeSpaceConnector(
    connectorKey: string,
    start: AuthorizationStart,
    signal: AbortSignal,
  ): Promise<void> {
    const connectionId = start.connection_id ?? (await this.#connect(start, signal));
    if (signal.aborted) return;
    const request = {
      expected_version: start.version,
      nonce: start.nonce,
      ...(connectionId && { connection_id: connectionId }),
    };
    await this.#deps.completeMarketConnectorAuthorization(connectorKey, request, signal);
    if (!signal.aborted) await this.#refresh();
  }

  async #connect(start: AuthorizationStart, signal: AbortSignal): Promise<string | undefined> {
    if (start.kind !== 'oauth') return undefined;
    if (!start.session) throw new Error('Missing OAuth session');
    const automaticRegistration = start.automatic_registration === true;
    return this.#deps.authorizeOAuth(start.session, { automaticRegistration, signal });
  }

  /** Returns the status to show. A cancelled sign-in and a changed connector call for a fresh list. */
  async #settleFailure(error: unknown, signal: AbortSignal): Promise<number | undefined> {
    if (signal.aborted) return undefined;
    const status = readHttpStatus(error);
    const isCancelled = error instanceof Error && error.name === 'AbortError';
    if (isCancelled || status === 409) {
      // The list shows its own failure to load.
      await this.#refresh().catch(() => undefined);
    }
    return isCancelled || signal.aborted ? undefined : status;
  }

  async #refresh(): Promise<void> {
    const { panel } = this.#deps;
    panel.reset();
    await panel.reload();
  }
}

function readHttpStatus(error: unknown): number {
  const status = (error as { status?: unknown } | null)?.status;
  return typeof status === 'number' ? status : 0;
}
