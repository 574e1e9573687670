import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  parseToolbarActionResult,
  parseViewerToolbarState,
  type ExternalOpenPreparation,
  type OpenTargets,
  type ToolbarActionResult,
  type ViewerToolbarState,
} from './toolbar-messages.ts';

export type ToolbarAction =
  | { action: 'query-open-targets' | 'reveal-file' | 'prepare-external-open' }
  | { action: 'set-zoom'; value: number | 'fit' }
  | { action: 'open-target'; value?: string; hostTarget?: { id: string } }
  /** The value is the id of the operation that started the preparation. */
  | { action: 'query-external-open-preparation'; value: string };

export type ToolbarRequest = ToolbarAction & { operationId: string };

type ToolbarTargets = { status: 'loading' | 'failed' } | { status: 'ready'; value: OpenTargets };

interface Presentation {
  menuVisibility?: { open?: boolean };
}

interface Registration {
  registrationId: string;
  /** Delivers an action to the viewer and resolves to its unchecked answer. */
  send: (request: ToolbarRequest) => Promise<unknown>;
}

interface TrackedPreparation {
  operationId: string;
  blocked: boolean;
  result: ToolbarActionResult;
  snapshot: ExternalOpenPreparation;
}

const uncertainStates = new Set(['preparing', 'claimed', 'unknown']);

/** Holds the toolbar of one mounted viewer, and passes the user's actions on to that viewer. */
export class ViewerToolbarHost {
  readonly #managed: boolean;
  readonly #presentation: Presentation;
  readonly #changes = new Emitter();
  #channelId: string | undefined;
  #registration: Registration | undefined;
  #state: Record<string, unknown> | undefined;
  /** True while the outcome of an earlier action is uncertain. */
  #blocked = false;
  #toolbar: ViewerToolbarState | undefined;
  #toolbarTargets: ToolbarTargets | undefined;
  #toolbarSelectedTarget: string | undefined;
  #preparation: TrackedPreparation | undefined;
  #snapshot: ReturnType<typeof this.readSnapshot> | undefined;

  constructor({ managed = true, presentation = {} as Presentation } = {}) {
    this.#managed = managed;
    this.#presentation = presentation;
  }

  readonly subscribe = (listener: () => void): Dispose => this.#changes.on(listener);

  /** Returns the same object until something changes. */
  readonly snapshot = () => (this.#snapshot ??= this.readSnapshot());

  /** Opens the viewer's channel. Closing it forgets the viewer's toolbar. */
  connect(channelId: string): Dispose {
    this.#channelId = channelId;
    this.#notify();
    return () => {
      if (this.#channelId !== channelId) return;
      this.#channelId = this.#registration = this.#state = undefined;
      this.#toolbar = this.#toolbarTargets = undefined;
      this.#notify();
    };
  }

  registerActions(registration: Registration): void {
    this.#registration = registration;
    this.#notify();
  }

  /** Applies the header state that the viewer sent. Returns false, and changes nothing, if it is invalid. */
  setState({ toolbar: message, ...state }: Record<string, unknown>): boolean {
    const toolbar = parseViewerToolbarState(message);
    if (message !== undefined && !toolbar) return false;
    this.#state = structuredClone(state);
    this.#toolbar = toolbar;
    this.#notify();
    return true;
  }

  isToolbarActionEnabled(request: ToolbarAction): boolean {
    const toolbar = this.#readyToolbar();
    if (!toolbar) return false;
    const hasMenu = this.#presentation.menuVisibility?.open !== false;
    const hasHostTargets = toolbar.openTargetsSource === 'host';
    switch (request.action) {
      case 'query-open-targets':
        return hasMenu && !hasHostTargets;
      case 'reveal-file':
        return toolbar.revealEnabled;
      case 'set-zoom': {
        const { enabled = false, fitLabel, levels = [] } = toolbar.zoom ?? {};
        const { value } = request;
        return enabled && (value === 'fit' ? fitLabel !== undefined : levels.includes(value));
      }
      case 'open-target': {
        const isKnown = hasHostTargets
          ? request.hostTarget !== undefined
          : this.#offersApp(request.value);
        return hasMenu && toolbar.openEnabled && isKnown;
      }
      case 'prepare-external-open':
        return !this.#blocked && !this.#preparation?.blocked;
      case 'query-external-open-preparation':
        return true;
    }
  }

  /** Sends an enabled action to the viewer. Returns undefined if it is disabled or gets no valid answer. */
  async perform(action: ToolbarAction): Promise<ToolbarActionResult | undefined> {
    const registration = this.#registration;
    if (!registration || !this.isToolbarActionEnabled(action)) return undefined;
    const request = { ...action, operationId: crypto.randomUUID() };
    if (request.action === 'prepare-external-open') this.#preparation = undefined;
    const answer = parseToolbarActionResult(await registration.send(request).catch(() => {}));
    const isAnswered =
      this.#registration === registration &&
      answer?.registrationId === registration.registrationId &&
      answer.result.operationId === request.operationId;
    const result = isAnswered ? answer.result : undefined;
    if (request.action === 'open-target') {
      this.#blocked = !result || result.outcome === 'unknown';
      if (result?.outcome === 'succeeded') {
        this.#toolbarSelectedTarget = request.hostTarget?.id ?? request.value;
      }
    }
    const { operationId } = request;
    this.observePreparation(
      request,
      result ?? { operationId, documentKey: '', outcome: 'unknown' },
    );
    this.#notify();
    return result;
  }

  async loadToolbarTargets(force = false): Promise<void> {
    const action = { action: 'query-open-targets' } as const;
    const known = this.#toolbarTargets;
    if (!this.isToolbarActionEnabled(action) || known?.status === 'loading') return;
    if (known && !force) return;
    const loading: ToolbarTargets = { status: 'loading' };
    this.#toolbarTargets = loading;
    this.#notify();
    const result = await this.perform(action);
    if (this.#toolbarTargets !== loading) return;
    const value = result?.outcome === 'succeeded' ? result.openTargets : undefined;
    const loaded: ToolbarTargets = value ? { status: 'ready', value } : { status: 'failed' };
    // A toolbar that was withdrawn meanwhile must be able to load its targets again.
    this.#toolbarTargets = this.#readyToolbar() ? loaded : undefined;
    this.#notify();
  }

  /** Tracks the preparation of a copy for another program. An uncertain outcome blocks the host. */
  observePreparation(request: ToolbarRequest, result: ToolbarActionResult): void {
    const isQuery = request.action === 'query-external-open-preparation';
    if (!isQuery && request.action !== 'prepare-external-open') return;
    const operationId = isQuery ? request.value : request.operationId;
    if (this.#preparation && this.#preparation.operationId !== operationId) return;
    const returned = result.externalOpenPreparation;
    const blocked =
      result.outcome === 'unknown' || (returned ? uncertainStates.has(returned.state) : isQuery);
    const outcome = blocked ? 'unknown' : result.outcome;
    const snapshot = returned ?? {
      operationId,
      state: outcome === 'succeeded' ? 'failed' : outcome,
      ...(result.code && { code: result.code }),
    };
    this.#preparation = {
      operationId,
      blocked,
      result: { ...result, operationId, outcome, externalOpenPreparation: snapshot },
      snapshot,
    };
    this.#notify();
  }

  private readSnapshot() {
    const preparation = this.#preparation;
    return structuredClone({
      managed: this.#managed,
      connected: this.#channelId !== undefined,
      actionReady: this.#registration !== undefined,
      presentation: this.#presentation,
      state: this.#state,
      unknown: this.#blocked || preparation?.blocked === true,
      ...(this.#toolbar && {
        toolbar: this.#toolbar,
        toolbarReady: this.#readyToolbar() !== undefined,
        toolbarTargets: this.#toolbarTargets,
        toolbarSelectedTarget: this.#toolbarSelectedTarget,
      }),
      ...(preparation && {
        preparationOperationId: preparation.operationId,
        preparation: preparation.snapshot,
      }),
    });
  }

  #readyToolbar(): ViewerToolbarState | undefined {
    const isConnected = this.#managed && this.#channelId && this.#registration;
    return isConnected && this.#toolbar?.owner === 'host' ? this.#toolbar : undefined;
  }

  #offersApp(identifier: string | undefined): boolean {
    const targets = this.#toolbarTargets;
    return (
      targets?.status === 'ready' && targets.value.apps.some((app) => app.identifier === identifier)
    );
  }

  #notify(): void {
    this.#snapshot = undefined;
    this.#changes.emit();
  }
}
