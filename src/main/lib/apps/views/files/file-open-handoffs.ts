import { randomUUID } from 'node:crypto';
import { AgentCapabilityError, readExactRecord } from '#shared/apps/errors.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { OpenResult } from '#shared/files/file-actions.ts';

export type FileHandoffErrorCode = 'FILE_VIEW_BUSY' | 'HANDOFF_REMOVAL_UNCONFIRMED';

/** How long a file that was given away waits for the program that is to open it. */
const handoffLifetimeMs = 60_000;
/** Settled operations stay for late questions. */
const maxKeptOperations = 100;

/** The view that holds a file. */
export interface FileViewSource {
  readonly mountId: string;
  readonly contentInstanceId: string;
  readonly windowId: number;
  /** Throws if the view no longer holds the file. */
  assertOwnerCurrent: () => void;
  /** Throws if the user may no longer use the file in this application. */
  assertAuthorizationCurrent: () => void;
  isOwnerRemoved: () => boolean;
}

/** What a view reports about a step of its close. */
export interface ViewCloseReport {
  readonly operationId: string;
  readonly reason: string;
  readonly phase: string;
  readonly outcome: string;
  readonly code?: string;
  /** The view goes on saving after it has gone. */
  readonly background?: boolean;
  readonly warning?: { readonly code: string; readonly message: string };
}

export interface CloseInput {
  readonly request: { readonly operationId: string };
  readonly source: FileViewSource;
  /** Asks the view how its close stands. */
  observe: () => Promise<ViewCloseReport>;
}

interface CloseOperation {
  readonly input: CloseInput;
  dispatched: boolean;
  result?: ViewCloseReport;
  query?: Promise<CloseQueryResult>;
  /** The window has yet to confirm that the view has gone. */
  removal: boolean;
  detached: boolean;
}

export type CloseQueryResult =
  | { readonly operation: ViewCloseReport }
  | {
      readonly operation: null;
      readonly code:
        | 'CLOSE_OPERATION_NOT_FOUND'
        | 'CLOSE_OPERATION_NOT_DISPATCHED'
        | 'CLOSE_OPERATION_STATE_UNKNOWN';
    };

type HandoffState = 'created' | 'launching' | 'opened' | 'failed' | 'unknown' | 'expired';

/** A file that a view gives to another program. */
export interface FileHandoff {
  readonly id: string;
  readonly filePath: string;
  readonly registration: { readonly source: FileViewSource };
  readonly expiresAt: number;
  state: HandoffState;
  code?: string;
  task?: Promise<void>;
  dispatched: boolean;
  detached: boolean;
  removed: boolean;
}

export interface HandoffSnapshot {
  readonly handoffId: string;
  readonly state: HandoffState;
  readonly code?: string;
}

/** Keeps track of views that close, and of files that they hand over to other programs. */
export class FileOpenHandoffService {
  readonly #closes = new Map<string, CloseOperation>();
  readonly #records = new Map<string, FileHandoff>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Sends a view the request to close. If its answer gets lost, `queryClose` finds out how the close has ended. */
  async close(input: CloseInput, send: () => Promise<ViewCloseReport>): Promise<CloseQueryResult> {
    const operation: CloseOperation = { input, dispatched: false, removal: false, detached: false };
    this.#closes.set(input.request.operationId, operation);
    dropOldest(this.#closes, ({ result, removal }) => result !== undefined && !removal);
    input.source.assertOwnerCurrent();
    input.source.assertAuthorizationCurrent();
    operation.dispatched = true;
    try {
      return { operation: this.#acceptClose(operation, await send()) };
    } catch {
      return { operation: null, code: 'CLOSE_OPERATION_STATE_UNKNOWN' };
    }
  }

  async queryClose(
    windowId: number,
    {
      operationId,
      mountId,
      contentInstanceId,
    }: Pick<FileViewSource, 'mountId' | 'contentInstanceId'> & { readonly operationId: string },
  ): Promise<CloseQueryResult> {
    const operation = this.#closes.get(operationId);
    const source = operation?.input.source;
    if (!operation || source?.mountId !== mountId || source.contentInstanceId !== contentInstanceId)
      return { operation: null, code: 'CLOSE_OPERATION_NOT_FOUND' };
    authorizeSource(source, windowId);
    if (operation.result) return { operation: { ...operation.result } };
    if (!operation.dispatched) return { operation: null, code: 'CLOSE_OPERATION_NOT_DISPATCHED' };
    if (operation.query) return operation.query;
    const query = this.#observeClose(operation, windowId).finally(() => {
      if (operation.query === query) operation.query = undefined;
    });
    operation.query = query;
    return query;
  }

  async #observeClose(operation: CloseOperation, windowId: number): Promise<CloseQueryResult> {
    const { source, observe } = operation.input;
    try {
      source.assertOwnerCurrent();
      const report = await observe();
      authorizeSource(source, windowId);
      return { operation: this.#acceptClose(operation, report) };
    } catch {
      return { operation: null, code: 'CLOSE_OPERATION_STATE_UNKNOWN' };
    }
  }

  /** The first final report counts. */
  #acceptClose(operation: CloseOperation, report: ViewCloseReport): ViewCloseReport {
    validateNkappViewClosePreparation(report);
    if (report.operationId !== operation.input.request.operationId) {
      throw new TypeError('The View has reported another close');
    }
    if (operation.result) return { ...operation.result };
    if (report.outcome === 'committed' || report.outcome === 'aborted') {
      operation.result = Object.freeze({ ...report });
      operation.removal = report.outcome === 'committed';
    }
    return { ...report };
  }

  /** Notes whether a view has a document. One that has gone must have none. */
  setDetached(mountId: string, isDetached: boolean): void {
    for (const close of this.#closes.values()) {
      if (close.input.source.mountId === mountId) close.detached = isDetached;
    }
    for (const record of this.#records.values()) {
      if (record.registration.source.mountId === mountId) record.detached = isDetached;
    }
  }

  /** Notes that a window no longer shows a view. Throws unless it was that window's view and has gone. */
  confirmOwnerRemoved(windowId: number, mountId: string): void {
    const closes = [...this.#closes.values()].filter(
      ({ removal, input }) => removal && input.source.mountId === mountId,
    );
    const records = [...this.#records.values()].filter(
      ({ registration }) => registration.source.mountId === mountId,
    );
    const owners = [
      ...closes.map(({ input, detached }) => ({ source: input.source, detached })),
      ...records.map(({ registration, detached }) => ({ source: registration.source, detached })),
    ];
    for (const { source, detached } of owners) {
      if (source.windowId !== windowId || !detached) {
        throw new CodedError('HANDOFF_REMOVAL_UNCONFIRMED');
      }
      source.assertAuthorizationCurrent();
    }
    for (const close of closes) close.removal = false;
    for (const record of records) record.removed = true;
  }

  /** Begins to give a file away. `filePath` is its real path. */
  create(source: FileViewSource, filePath: string): FileHandoff {
    this.assertFileCanOpen(filePath);
    const record: FileHandoff = {
      id: randomUUID(),
      filePath,
      registration: { source },
      expiresAt: this.#now() + handoffLifetimeMs,
      state: 'created',
      dispatched: false,
      detached: false,
      removed: false,
    };
    this.#records.set(record.id, record);
    dropOldest(this.#records, ({ state }) => state !== 'created' && state !== 'launching');
    return record;
  }

  /** Opens the file elsewhere after `release` has made the view let go of it. */
  async launch(
    record: FileHandoff,
    release: () => Promise<void>,
    open: () => Promise<OpenResult>,
  ): Promise<HandoffSnapshot> {
    const current = this.snapshot(record);
    if (current.state !== 'created' || record.task) return current;
    record.dispatched = true;
    record.task = this.#run(record, release, open);
    await record.task;
    return this.snapshot(record);
  }

  async #run(
    record: FileHandoff,
    release: () => Promise<void>,
    open: () => Promise<OpenResult>,
  ): Promise<void> {
    try {
      await release();
    } catch (error) {
      record.state = 'failed';
      record.code = error instanceof CodedError ? error.code : errorMessage(error);
      return;
    }
    record.state = 'launching';
    try {
      const result = await open();
      if (result.success) {
        record.state = 'opened';
        return;
      }
      record.state = result.reason === 'open_unknown' ? 'unknown' : 'failed';
      record.code = result.reason;
    } catch {
      // The program may have started before the failure.
      record.state = 'unknown';
    }
  }

  snapshot(record: FileHandoff): HandoffSnapshot {
    const { source } = record.registration;
    const isOpen = record.state === 'created' && !record.dispatched;
    if (isOpen && (record.removed || source.isOwnerRemoved())) {
      record.removed = true;
      record.state = 'expired';
      record.code = 'HANDOFF_OWNER_REMOVED';
    } else if (record.state === 'created' && !record.task && record.expiresAt <= this.#now()) {
      record.state = 'expired';
      record.code = 'HANDOFF_EXPIRED';
    }
    const { id, state, code } = record;
    return { handoffId: id, state, ...(code !== undefined && { code }) };
  }

  /** Throws while the file is on its way to another program. */
  assertFileCanOpen(filePath: string): void {
    const isBusy = [...this.#records.values()].some((record) => {
      if (record.filePath !== filePath) return false;
      const { state } = this.snapshot(record);
      return state === 'created' || state === 'launching';
    });
    if (isBusy) throw busy('The file is being opened in another application');
  }
}

/** Reports that somebody else holds a file. */
export function busy(message: string, cause?: unknown): CodedError {
  return new CodedError('FILE_VIEW_BUSY', { message, cause });
}

function authorizeSource(source: FileViewSource, windowId: number): void {
  if (source.windowId !== windowId) {
    throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The View belongs to another window');
  }
  source.assertAuthorizationCurrent();
}

function dropOldest<Entry>(entries: Map<string, Entry>, isSettled: (entry: Entry) => boolean) {
  for (const [key, entry] of entries) {
    if (entries.size <= maxKeptOperations) return;
    if (isSettled(entry)) entries.delete(key);
  }
}

const warningCode = /^[A-Z][A-Z0-9_]{0,95}$/;
const maxWarningLength = 320;
// eslint-disable-next-line no-control-regex
const controlCharacter = /[\u0000-\u001f\u007f]/;

/** Checks what a view says about work that it finishes in the background. Throws a `TypeError` if it is malformed. */
export function validateNkappViewClosePreparation(
  report: Pick<ViewCloseReport, 'reason' | 'phase' | 'outcome'> & {
    readonly background?: unknown;
    readonly warning?: unknown;
  },
): void {
  const { reason, phase, outcome, background, warning } = report;
  if (background === undefined && warning === undefined) return;
  const isPrepared = reason === 'close' && phase === 'prepared' && outcome === 'prepared';
  if (!isPrepared || (background !== undefined && background !== true)) {
    throw new TypeError('Invalid View close background preparation');
  }
  if (warning === undefined) return;
  const { code, message } = readExactRecord(warning, ['code', 'message']) ?? {};
  const isWarning =
    typeof code === 'string' &&
    warningCode.test(code) &&
    typeof message === 'string' &&
    message.trim() !== '' &&
    message.length <= maxWarningLength &&
    !controlCharacter.test(message);
  if (!isWarning) throw new TypeError('Invalid View close preparation warning');
}
