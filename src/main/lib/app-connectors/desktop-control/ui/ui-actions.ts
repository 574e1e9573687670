import * as z from 'zod';
import type { PageInput } from '#platform/shell/api.ts';
import { DesktopControlError } from '../desktop-control-error.ts';
import { findKey, keyNames } from './key-table.ts';
import type { Operation, OperationReceipt } from './operations.ts';
import type { PageRequest } from './page-protocol.ts';
import type { WindowUiControlDriver } from './window-driver.ts';

const ref = z.string().describe('The element, as ui_observe named it');

export const uiActionSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('click'), ref }),
  z.strictObject({
    type: z.literal('fill'),
    ref,
    text: z.string().max(100_000).describe('Replaces the text of the field'),
  }),
  z.strictObject({
    type: z.literal('press_key'),
    key: z.enum(keyNames),
    ref: ref.optional().describe('Gets the focus first. By default the key goes to what has it'),
  }),
  z.strictObject({
    type: z.literal('scroll'),
    ref,
    delta_y: z.number().min(-10_000).max(10_000).describe('In pixels. Positive scrolls down'),
  }),
  z.strictObject({
    type: z.literal('select_option'),
    ref,
    option: z.string().describe('The label of an option'),
  }),
]);

export type UiAction = z.infer<typeof uiActionSchema>;

interface ActionRun {
  driver: Pick<WindowUiControlDriver, 'runOnObserved' | 'sendInput'>;
  observation: string;
  check: () => void;
  /** Called right before the first input that could have an effect. */
  onDispatch: () => void;
  operation: Operation;
}

const inputMethods: Readonly<Record<UiAction['type'], OperationReceipt['input_method']>> = {
  click: 'mouse',
  fill: 'keyboard',
  press_key: 'keyboard',
  scroll: 'wheel',
  select_option: 'page',
};

export function describeInput(action: UiAction) {
  const detail = action.type === 'press_key' ? `press_key ${action.key}` : action.type;
  return { input_method: inputMethods[action.type], input_detail: detail };
}

/** Carries out an action on an element that is still the one that was observed. */
export async function performAction(action: UiAction, run: ActionRun): Promise<void> {
  const { driver, observation, check, onDispatch, operation } = run;
  const ask = (request: PageRequest) => driver.runOnObserved(observation, request, check);
  const send = (input: PageInput) => driver.sendInput(observation, input, check, onDispatch);
  switch (action.type) {
    case 'click': {
      const target = await aim(ask, observation, action.ref);
      await send({ kind: 'click', x: target.x, y: target.y });
      if (target.opens_file_dialog) operation.receipt.file_selection = 'waiting_for_user';
      // A click may have opened another document, which cannot confirm it.
      await ask({ kind: 'confirm' }).catch(ignoreNavigation);
      return;
    }
    case 'scroll': {
      const { x, y } = await aim(ask, observation, action.ref);
      await ask({ kind: 'confirm' });
      await send({ kind: 'wheel', x, y, deltaX: 0, deltaY: action.delta_y });
      return;
    }
    case 'fill':
      await ask({ kind: 'focus', observation, ref: action.ref });
      if (action.text === '') await send({ kind: 'key', ...findKey('Delete')! });
      else await send({ kind: 'text', text: action.text });
      return;
    case 'press_key':
      if (action.ref) await ask({ kind: 'focus', observation, ref: action.ref });
      await send({ kind: 'key', ...findKey(action.key)! });
      return;
    case 'select_option': {
      const { ref: element, option } = action;
      // It also tells whether the list can be used at all.
      await ask({ kind: 'focus', observation, ref: element });
      onDispatch();
      await ask({ kind: 'select', observation, ref: element, option });
    }
  }
}

async function aim(
  ask: (request: PageRequest) => ReturnType<WindowUiControlDriver['runOnObserved']>,
  observation: string,
  element: string,
) {
  const target = await ask({ kind: 'aim', observation, ref: element });
  if (target.kind === 'target') return target;
  throw new DesktopControlError('UI_ACTION_FAILED', 'The page did not return a target');
}

function ignoreNavigation(error: unknown): void {
  const isCovered = error instanceof DesktopControlError && error.code === 'UI_ELEMENT_COVERED';
  if (isCovered) throw error;
}
