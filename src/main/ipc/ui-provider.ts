import { randomUUID } from 'node:crypto';
import type { Page } from '#platform/shell/api.ts';
import { CodedError } from '#shared/errors.ts';
import { isExactPlainObject } from '#shared/rpc/json-data.ts';

const uiSurfaceOperations = [
  'openTaskInput',
  'submitTask',
  'closeTaskInput',
  'ready',
  'setContentSize',
  'setPointerPassthrough',
  'move',
  'openPrimaryView',
  'focusMainWindow',
] as const;

const providerCallTimeoutMs = 60_000;

type UiSurfaceOperation = (typeof uiSurfaceOperations)[number];

type CapabilityRequest = Readonly<{
  capability: 'ui.surface';
  operation: UiSurfaceOperation;
  payload: unknown;
}>;

/** Owns the floating surfaces. It finds a surface by its page and validates each argument itself. */
type FloatingSurfaceOwner = Record<
  UiSurfaceOperation,
  (sender: Page, argument?: unknown) => unknown
>;

interface FloatingSurfaceRecord {
  scope: { appId: string; installationId: string };
  worker: {
    workerId: string;
    role: string;
    generation: number;
    processInstanceId: string;
    pid: number;
  };
}

export class FloatingSurfaceError extends CodedError {}

/** Returns the operations with which a floating surface's page controls its own surface. */
export function createUiProvider(owner: FloatingSurfaceOwner, sender: Page) {
  const surface = {
    openTaskInput: (request: unknown) => owner.openTaskInput(sender, request),
    submitTask: (request: unknown) => owner.submitTask(sender, request),
    closeTaskInput: () => owner.closeTaskInput(sender),
    ready: () => owner.ready(sender),
    setContentSize: (size: unknown) => owner.setContentSize(sender, size),
    setPointerPassthrough({ ignore }: { ignore: boolean }): void {
      owner.setPointerPassthrough(sender, ignore);
    },
    move: (request: unknown) => owner.move(sender, request),
    openPrimaryView: async () => owner.openPrimaryView(sender),
    focusMainWindow: async () => owner.focusMainWindow(sender),
  };
  return { ui: { surface } };
}

/** Creates the context of one provider call. */
export function createProviderContext({ scope, worker }: FloatingSurfaceRecord, now = Date.now()) {
  const { workerId, role, generation, processInstanceId, pid } = worker;
  return Object.freeze({
    appId: scope.appId,
    installationId: scope.installationId,
    environment: 'ui',
    worker: Object.freeze({ workerId, role, generation, processInstanceId, pid }),
    requestId: randomUUID(),
    traceId: randomUUID(),
    deadlineAt: now + providerCallTimeoutMs,
    signal: new AbortController().signal,
  });
}

/** Validates the envelope that a floating surface's page sent. Throws `INVALID_REQUEST`. */
export function readCapabilityRequest(value: unknown): CapabilityRequest {
  if (!isExactPlainObject(value, ['capability', 'operation', 'payload'])) {
    throw invalidRequest('Floating Surface request envelope is invalid');
  }
  const { capability, payload } = value;
  const operation = uiSurfaceOperations.find((name) => name === value.operation);
  if (capability !== 'ui.surface' || !operation) {
    throw invalidRequest('Floating Surface operation is invalid');
  }
  return Object.freeze({ capability, operation, payload });
}

function invalidRequest(message: string): FloatingSurfaceError {
  return new FloatingSurfaceError('INVALID_REQUEST', { message });
}
