import { act, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type {
  LocalInferenceSetup,
  LocalInferenceSetupState,
  SetupStepStatus,
} from '#shared/local-inference/setup-state.ts';
import type { LocalInferenceDialogEvent } from '#shared/tracking-events/local-inference.ts';
import { type DialogAction, handleLocalInferenceDialogAction } from './dialog-actions.ts';
import { LocalModelDialogHost } from './dialog-host.tsx';
import LocalModelSection from './settings-section.tsx';
import SetupDialog from './setup-dialog.tsx';
import { LocalInferenceStepRow, localInferencePhaseDetail } from './step-row.tsx';

const source = { address: 'https://models.example/', modelName: 'Small' };

function stateOf(
  phase: LocalInferenceSetupState['phase'],
  statuses: SetupStepStatus[],
  more: Partial<LocalInferenceSetupState> = {},
): LocalInferenceSetupState {
  const [device = 'passed', environment = 'passed', artifacts = 'pending', service = 'pending'] =
    statuses;
  const steps = {
    device: { status: device },
    environment: { status: environment },
    artifacts: { status: artifacts },
    service: { status: service },
  };
  return { phase, modelName: 'Small', steps, progress: 0, ...more };
}

/** Stands in for the main process, whose set-up `show` changes. */
function createMainProcess(setup: Omit<LocalInferenceSetup, 'hasFiles' | 'hasUpdates'>) {
  const first = { hasFiles: setup.isInstalled, hasUpdates: true, ...setup };
  const changes = new Emitter<LocalInferenceSetup>();
  const calls: string[] = [];
  const events: LocalInferenceDialogEvent[] = [];
  const show = (changed: Partial<LocalInferenceSetup>) =>
    act(async () => changes.emit({ ...first, source, ...changed }));
  const note = (call: string, result = true) => {
    calls.push(call);
    return result;
  };
  return {
    calls,
    events,
    show,
    procedures: {
      'localInference.getDebugSettings': () => ({ available: true }),
      'localInference.watch': async function* () {
        yield first;
        yield* eventStream(changes.on);
      },
      'localInference.setModelSource': ({ address }: { address: string }) => {
        if (!address.startsWith('https:')) {
          throw Object.assign(new Error('bad'), { code: 'LOCAL_MODEL_SOURCE_INVALID' });
        }
        calls.push(address);
      },
      'files.selectFilesAndFolders': () => ({ paths: [{ path: '/models' }] }),
      'localInference.run': () => note('run'),
      'localInference.cancel': () => note('cancel', false),
      'localInference.control': ({ action }: { action: string }) => note(action),
      'localInference.track': (event: LocalInferenceDialogEvent) => void events.push(event),
    },
  };
}

test('leads from the address of the model to its running server', async () => {
  const main = createMainProcess({ source: null, isInstalled: false, state: null });
  const onClose = vi.fn<() => void>();
  const { user } = await renderScreen(<SetupDialog onClose={onClose} />, main.procedures);
  const click = async (name: string) => user.click(await screen.findByRole('button', { name }));

  const field = await screen.findByRole('textbox', { name: 'Where is the model?' });
  await user.type(field, 'nowhere');
  await click('Continue');
  await screen.findByText(/^There is no usable model at this address/);
  await click('Choose a folder');
  await expect.poll(() => field).toHaveProperty('value', '/models');
  await user.clear(field);
  await user.type(field, source.address);
  await click('Continue');
  await expect.poll(() => main.calls).toEqual([source.address]);

  await main.show({ state: stateOf('awaiting_confirmation', [], { downloadBytes: 5_000_000 }) });
  await screen.findByText(/^Download size: 5/);
  await click('Download and start');
  await main.show({ state: stateOf('preparing_artifacts', ['passed', 'passed', 'running']) });
  await click('Pause');
  await main.show({ state: stateOf('paused', ['passed', 'passed', 'paused']) });
  screen.getByRole('img', { name: 'Paused' });
  await click('Resume');
  await click('Cancel');
  expect(onClose).not.toHaveBeenCalled();
  await main.show({ state: stateOf('ready', ['passed', 'passed', 'passed', 'passed']) });
  await screen.findByText('The model is ready');
  await click('Done');
  expect(onClose).toHaveBeenCalledOnce();

  expect(main.calls).toEqual([source.address, 'inspect', 'run', 'pause', 'resume', 'cancel']);
  const listOutcomes = () =>
    main.events.flatMap((event) =>
      'result' in event ? [`${event.action} at ${event.step}: ${event.result}`] : [],
    );
  await expect
    .poll(listOutcomes)
    .toEqual([
      'continue at artifacts: success',
      'pause at artifacts: success',
      'resume at artifacts: success',
      'cancel at artifacts: failure',
      'finish at service: success',
    ]);
});

test('says what the computer lacks, and why the model could not start', async () => {
  const blocked = stateOf('awaiting_confirmation', ['passed', 'failed']);
  blocked.steps.environment.detail = 'DISK_SPACE_INSUFFICIENT';
  const main = createMainProcess({ source, isInstalled: false, state: blocked });
  await renderScreen(<SetupDialog onClose={() => {}} />, main.procedures);
  await screen.findByText('There is not enough free space on the disk.');
  screen.getByRole('button', { name: 'Check again' });
  expect(screen.queryByRole('button', { name: 'Download and start' })).toBeNull();

  const message = 'ggml_vulkan: device memory allocation failed';
  const error = { code: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT', phase: 'starting_runtime', message };
  const statuses: SetupStepStatus[] = ['passed', 'passed', 'passed', 'failed'];
  await main.show({ state: stateOf('failed', statuses, { error: error as never }) });
  await screen.findByText(/^There is not enough memory for this model/);
  screen.getByRole('button', { name: 'Try again' });
});

test('says so if the model has no program for this computer', async () => {
  const main = createMainProcess({ source, isInstalled: false, state: null });
  const procedures = { ...main.procedures, 'localInference.control': () => false };
  const { user } = await renderScreen(<SetupDialog onClose={() => {}} />, procedures);
  await screen.findByText('This model does not suit this computer. Use another one.');
  await user.click(screen.getByRole('button', { name: 'Use another model…' }));
  const field = await screen.findByRole('textbox', { name: 'Where is the model?' });
  expect(field).toHaveProperty('value', source.address);
});

test('opens the dialog only where a model can run', async () => {
  const main = createMainProcess({ source: null, isInstalled: false, state: null });
  let available = false;
  const procedures = {
    ...main.procedures,
    'localInference.getDebugSettings': () => ({ available }),
  };
  await renderScreen(<LocalModelDialogHost />, procedures);
  const open = () => commandRegistry.execute(RENDERER_COMMANDS.LOCAL_INFERENCE_SETUP_OPEN);
  await expect(open()).rejects.toMatchObject({ code: 'LOCAL_RUNTIME_UNAVAILABLE' });
  available = true;
  await act(open);
  await screen.findByRole('dialog', { name: 'Model on this computer' });
});

test('removes an installed model after a question', async () => {
  const main = createMainProcess({ source, isInstalled: true, state: null });
  const { user } = await renderScreen(<LocalModelSection />, main.procedures);
  await screen.findByText('Small is installed');
  await user.click(screen.getByRole('button', { name: 'Remove…' }));
  await user.click(await screen.findByRole('button', { name: 'Remove' }));
  await expect.poll(() => main.calls).toEqual(['uninstall']);
});

test.each<[DialogAction, string | undefined]>([
  ['defer', 'close'],
  ['finish', 'close'],
  ['continue', 'run'],
  ['cancel', 'cancelAndClose'],
  ['pause', 'control'],
])('performs "%s" with %s', async (action, expected) => {
  const calls: string[] = [];
  const fail = (name: string) => async () => {
    calls.push(name);
    throw new Error('disconnected');
  };
  const controller = {
    close: () => void calls.push('close'),
    run: fail('run'),
    cancelAndClose: fail('cancelAndClose'),
    control: fail('control'),
  };
  const events: LocalInferenceDialogEvent[] = [];
  const report = (event: LocalInferenceDialogEvent) => void events.push(event);
  await handleLocalInferenceDialogAction(action, controller, report, 'device');
  expect(calls).toEqual([expected]);
  expect(events.at(-1)).toMatchObject({ result: expected === 'close' ? 'success' : 'failure' });
});

test('describes the installation by where its files came from, else by its phase', () => {
  const describe = localInferencePhaseDetail;
  expect(describe({ phase: 'preparing_artifacts', artifactDisposition: 'restored' })).toBe(
    'The files were already on this computer.',
  );
  expect(describe({ phase: 'preparing_artifacts' })).toBe('Downloading');
  expect(describe({ phase: 'ready' })).toBeUndefined();
  const item = { status: 'warning', detail: 'Old driver' } as const;
  render(<LocalInferenceStepRow item={item} label="Requirements" />);
  expect(screen.getByRole('listitem').dataset.status).toBe('warning');
  expect(screen.getByText('Old driver').className).not.toContain('truncate');
});
