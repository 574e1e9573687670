import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import { isRecord } from '#shared/json.ts';
import {
  normalizeContracts,
  normalizeSelection,
  normalizeStartup,
  normalizeStatus,
  projectCollaborationDiagnosticIds,
} from './normalize.ts';
import {
  readCollaborationBuildIdentity,
  readInstalledCollaborationPackages,
} from './sdk-packages.ts';

type TransitionKind =
  | 'startup'
  | 'selection'
  | 'contracts'
  | 'sdk_status'
  | 'observation'
  | 'protocol';

export interface TransitionRecord {
  at: string;
  /** Counts from 1 across all kinds. */
  sequence: number;
  kind: TransitionKind;
  value: unknown;
}

/** The part of the collaboration SDK that tells how it is doing. */
export interface ObservedService {
  getStatus: () => unknown;
  /** Reports each change of the SDK's context. Returns the function to stop. */
  subscribeContext: (listener: (status: unknown) => void) => Dispose;
}

export interface ServiceReaders {
  readSelection?: () => unknown;
  readBinding?: () => unknown;
  readStartup?: () => unknown;
  readContracts?: () => unknown;
  onCriticalTransition?: (record: TransitionRecord) => void;
}

interface Options {
  /** Receives each transition instead of the log. */
  log?: (record: TransitionRecord) => void;
  now?: () => Date;
  readRuntimeBuild?: () => object;
}

const capacities = {
  transitions: 200,
  criticalTransitions: 100,
  protocolTransitions: 200,
  protocolFirstFaults: 50,
} as const;

/** Keeps the latest records. */
class History {
  readonly capacity: number;
  readonly records: TransitionRecord[] = [];
  #dropped = 0;

  constructor(capacity: number) {
    this.capacity = capacity;
  }

  add(record: TransitionRecord): void {
    this.records.push(record);
    if (this.records.length <= this.capacity) return;
    this.records.shift();
    this.#dropped += 1;
  }

  describe(): object {
    const { capacity, records } = this;
    return {
      capacity,
      retained: records.length,
      dropped: this.#dropped,
      firstAt: records[0]?.at ?? null,
      lastAt: records.at(-1)?.at ?? null,
    };
  }
}

/** Remembers what the collaboration runtime goes through, for diagnostic packages. No method throws. */
export class CollaborationDiagnostics {
  readonly #options: Required<Options>;
  readonly #histories = {
    transitions: new History(capacities.transitions),
    criticalTransitions: new History(capacities.criticalTransitions),
    protocolTransitions: new History(capacities.protocolTransitions),
    protocolFirstFaults: new History(capacities.protocolFirstFaults),
  };
  readonly #startedAt: string;
  readonly #runtimeBuild: object;
  /** By kind, as JSON. */
  readonly #lastValues = new Map<TransitionKind, string>();
  readonly #lastCriticalValues = new Map<TransitionKind, string>();
  readonly #faults = new Set<string>();
  #sequence = 0;
  #startup: unknown = null;
  #selection: unknown = null;
  #contracts: unknown = null;
  #status: unknown = null;
  #statusObservedAt: string | null = null;
  #attachment: { service: ObservedService; readers: ServiceReaders } | undefined;
  /** Changes with each attachment, so that late events of an earlier one are ignored. */
  #generation = 0;
  #detach: Dispose = () => {};

  constructor(options: Options = {}) {
    const log = createCategoryLogger('Collaboration');
    this.#options = {
      log: (record) => log.info('Collaboration diagnostic state changed', record),
      now: () => new Date(),
      readRuntimeBuild: () => ({
        build: readCollaborationBuildIdentity(buildValues.collaborationSdk),
        installed: readInstalledCollaborationPackages(applicationDirectory()),
      }),
      ...options,
    };
    this.#startedAt = this.#time();
    this.#runtimeBuild = attempt(this.#options.readRuntimeBuild) ?? {};
  }

  recordStartup(state: unknown): void {
    this.#startup = normalizeStartup(state);
    this.#recordTransition('startup', this.#startup);
  }

  /** Records a step of the protocol, such as "channel.repair". The first fault of each kind is kept apart. */
  recordProtocol(event: string, details: { isFault?: boolean; ids?: unknown } = {}): void {
    const { isFault = false, ids } = details;
    const value = { event, isFault, ...projectCollaborationDiagnosticIds(ids) };
    const record = this.#createRecord('protocol', value);
    this.#histories.protocolTransitions.add(record);
    if (!isFault || this.#faults.has(event)) return;
    this.#faults.add(event);
    this.#histories.protocolFirstFaults.add(record);
  }

  /** Observes a service in place of the previous one. Returns the function to stop. */
  attachService(service: ObservedService, readers: ServiceReaders = {}): Dispose {
    this.#detach();
    this.#generation += 1;
    const generation = this.#generation;
    this.#attachment = { service, readers };
    this.#status = null;
    this.#statusObservedAt = null;
    this.#refreshObservations();
    let unsubscribe: Dispose | undefined;
    try {
      unsubscribe = service.subscribeContext((status) => {
        if (generation !== this.#generation) return;
        this.#recordStatus(status);
        this.#refreshObservations();
      });
    } catch {
      this.#recordTransition('observation', { code: 'SUBSCRIPTION_UNAVAILABLE' });
    }
    let isDetached = false;
    this.#detach = () => {
      if (isDetached) return;
      isDetached = true;
      attempt(() => unsubscribe?.());
      if (generation !== this.#generation) return;
      this.#generation += 1;
      this.#attachment = undefined;
    };
    return this.#detach;
  }

  /** Returns a copy of everything that is known, as plain JSON. */
  getSnapshot(): Record<string, unknown> {
    this.#refreshObservations();
    const histories = Object.entries(this.#histories);
    const snapshot = {
      schemaVersion: 1,
      observedAt: this.#time(),
      startup: this.#startup,
      selection: this.#selection,
      serviceObserved: this.#attachment !== undefined,
      status: this.#status,
      statusObservedAt: this.#statusObservedAt,
      runtimeBuild: this.#runtimeBuild,
      runtimeContracts: this.#contracts,
      ...Object.fromEntries(histories.map(([name, { records }]) => [name, records])),
      history: {
        startedAt: this.#startedAt,
        ...Object.fromEntries(histories.map(([name, history]) => [name, history.describe()])),
      },
    };
    return JSON.parse(JSON.stringify(snapshot)) as Record<string, unknown>;
  }

  #refreshObservations(): void {
    if (!this.#attachment) return;
    const { service, readers } = this.#attachment;
    const { readSelection, readBinding, readStartup, readContracts } = readers;
    this.#selection = normalizeSelection(attempt(readSelection), attempt(readBinding));
    this.#recordTransition('selection', this.#selection);
    if (readStartup) this.recordStartup(attempt(readStartup));
    if (readContracts) {
      this.#contracts = normalizeContracts(attempt(readContracts));
      this.#recordTransition('contracts', this.#contracts);
    }
    try {
      this.#recordStatus(service.getStatus());
    } catch {
      this.#recordTransition('observation', { code: 'STATUS_UNAVAILABLE' });
    }
  }

  #recordStatus(status: unknown): void {
    this.#status = normalizeStatus(status) ?? null;
    this.#statusObservedAt = this.#time();
    this.#recordTransition('sdk_status', this.#status);
  }

  #recordTransition(kind: TransitionKind, value: unknown): void {
    if (!noteChange(this.#lastValues, kind, value)) return;
    const record = this.#createRecord(kind, value);
    this.#histories.transitions.add(record);
    if (noteChange(this.#lastCriticalValues, kind, projectCritical(kind, value))) {
      this.#histories.criticalTransitions.add(record);
      attempt(() => this.#attachment?.readers.onCriticalTransition?.(record));
    }
    attempt(() => this.#options.log(record));
  }

  #createRecord(kind: TransitionKind, value: unknown): TransitionRecord {
    this.#sequence += 1;
    return { at: this.#time(), sequence: this.#sequence, kind, value };
  }

  #time(): string {
    return this.#options.now().toISOString();
  }
}

/** Returns whether the value differs from the last one of its kind. */
function noteChange(
  last: Map<TransitionKind, string>,
  kind: TransitionKind,
  value: unknown,
): boolean {
  const json = JSON.stringify(value);
  if (last.get(kind) === json) return false;
  last.set(kind, json);
  return true;
}

/** Leaves out what changes all the time while the SDK works. */
function projectCritical(kind: TransitionKind, value: unknown): unknown {
  if (kind !== 'sdk_status' || !isRecord(value)) return value;
  const { repairPending: _, projectionRevision: __, ...critical } = value;
  return critical;
}

/** Diagnostics must not disturb what they watch. */
function attempt<Value>(read: (() => Value) | undefined): Value | undefined {
  try {
    return read?.();
  } catch {
    return undefined;
  }
}

export function createCollaborationDiagnostics(options?: Options): CollaborationDiagnostics {
  return new CollaborationDiagnostics(options);
}

export const collaborationDiagnostics = createCollaborationDiagnostics();
