import type { FloatingSurfaceOwner } from '#main/lib/desktop/floating-surfaces/floating-surface-owner.ts';
import { invalidRequest } from '#main/lib/desktop/floating-surfaces/surface-records.ts';
import type { Page } from '#platform/shell/api.ts';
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

type UiSurfaceOperation = (typeof uiSurfaceOperations)[number];

type CapabilityRequest = Readonly<{
  capability: 'ui.surface';
  operation: UiSurfaceOperation;
  payload: unknown;
}>;

/** Returns the operations with which a floating surface's page controls its own surface. */
export function createUiProvider(
  owner: Pick<FloatingSurfaceOwner, UiSurfaceOperation>,
  sender: Page,
) {
  const surface = {
    openTaskInput: (request: unknown) => owner.openTaskInput(sender, request),
    submitTask: (request: unknown) => owner.submitTask(sender, request),
    closeTaskInput: () => owner.closeTaskInput(sender),
    ready: () => owner.ready(sender),
    setContentSize: (size: unknown) => owner.setContentSize(sender, size),
    async setPointerPassthrough({ ignore }: { ignore: boolean }): Promise<void> {
      await owner.setPointerPassthrough(sender, ignore);
    },
    move: (request: unknown) => owner.move(sender, request),
    openPrimaryView: async () => owner.openPrimaryView(sender),
    focusMainWindow: async () => owner.focusMainWindow(sender),
  };
  return { ui: { surface } };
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
