import type { SetupControlAction, SetupStepName } from '#shared/local-inference/setup-state.ts';
import {
  LOCAL_INFERENCE_DIALOG_EVENTS,
  type LocalInferenceDialogEvent,
} from '#shared/tracking-events/local-inference.ts';

export type DialogAction = 'defer' | 'finish' | 'continue' | 'cancel' | SetupControlAction;

/** What the buttons of the dialog can do. The operations return whether they succeeded. */
export interface DialogController {
  close(): void;
  /** Starts or continues the set-up. */
  run(): Promise<boolean>;
  cancelAndClose(): Promise<boolean>;
  control(action: SetupControlAction): Promise<boolean>;
}

/** Performs a button's action, and reports it with its outcome. */
export async function handleLocalInferenceDialogAction(
  action: DialogAction,
  controller: DialogController,
  report: (event: LocalInferenceDialogEvent) => void,
  step: SetupStepName,
): Promise<void> {
  const fields = { action, source: 'product_dialog', step } as const;
  report({ event_type: LOCAL_INFERENCE_DIALOG_EVENTS.ACTION, ...fields });
  const isDone = await perform(action, controller).catch(() => false);
  const result = isDone ? 'success' : 'failure';
  report({ event_type: LOCAL_INFERENCE_DIALOG_EVENTS.OUTCOME, ...fields, result });
}

async function perform(action: DialogAction, controller: DialogController): Promise<boolean> {
  switch (action) {
    case 'defer':
    case 'finish':
      controller.close();
      return true;
    case 'continue':
      return controller.run();
    case 'cancel':
      return controller.cancelAndClose();
    case 'inspect':
    case 'pause':
    case 'resume':
    case 'stop':
    case 'uninstall':
    case 'check_updates':
      return controller.control(action);
  }
}
