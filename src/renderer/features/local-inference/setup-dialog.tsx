import { useMutation } from '@tanstack/react-query';
import { Check } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  LocalInferencePhase,
  LocalInferenceSetupState,
  SetupStepName,
} from '#shared/local-inference/setup-state.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { type DialogAction, handleLocalInferenceDialogAction } from './dialog-actions.ts';
import { localModelFailures, setupProblems } from './failures.ts';
import { LocalInferenceStepRow, localInferencePhaseDetail } from './step-row.tsx';
import { useLocalModelSetup } from './use-setup.ts';

const stepNames: Record<SetupStepName, LabelKey> = {
  device: 'localModel.step.device',
  environment: 'localModel.step.environment',
  artifacts: 'localModel.step.artifacts',
  service: 'localModel.step.service',
};
const steps = Object.keys(stepNames) as SetupStepName[];

const workingPhases: readonly LocalInferencePhase[] = [
  'restoring_artifacts',
  'preparing_artifacts',
  'paused',
  'installing_runtime',
  'starting_runtime',
  'checking_health',
];

/** Leads the user from the choice of a model to its running server. */
export default function SetupDialog({ onClose }: { onClose: () => void }) {
  const setup = useLocalModelSetup();
  const [isChoosing, setIsChoosing] = useState(false);
  if (!setup) return null;
  if (!setup.source || isChoosing) {
    const address = setup.source?.address;
    const close = address ? () => setIsChoosing(false) : onClose;
    return <SourceDialog address={address} onChosen={() => setIsChoosing(false)} onClose={close} />;
  }
  return (
    <WorkflowDialog
      key={setup.source.address}
      state={setup.state}
      hasUpdates={setup.hasUpdates}
      modelName={setup.source.modelName}
      onClose={onClose}
      onChange={() => setIsChoosing(true)}
    />
  );
}

interface SourceDialogProps {
  address?: string;
  onChosen: () => void;
  onClose: () => void;
}

function SourceDialog({ address: current = '', onChosen, onClose }: SourceDialogProps) {
  const { files, localInference } = useRpc();
  const [address, setAddress] = useState(current);
  const choose = useMutation({
    ...localInference.setModelSource.mutationOptions(),
    onSuccess: onChosen,
    meta: { showsFailure: true },
  });
  const browse = useMutation({
    ...files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [folder] }) => folder && setAddress(folder.path),
  });
  const title = t('localModel.source.browse');
  return (
    <FormDialog
      title={t('localModel.title')}
      description={t('localModel.text')}
      action={t('localModel.source.continue')}
      isBusy={choose.isPending}
      canSubmit={address.trim() !== ''}
      otherWay={
        <Button
          kind="quiet"
          isBusy={browse.isPending}
          onClick={() => browse.mutate({ type: 'folders', title, multiSelect: false })}
        >
          {title}
        </Button>
      }
      onSubmit={() => choose.mutate({ address: address.trim() })}
      onClose={onClose}
    >
      <TextField
        label={t('localModel.source')}
        hint={t('localModel.source.hint')}
        error={choose.error ? failureText(choose.error, localModelFailures) : undefined}
        value={address}
        onChange={(event) => setAddress(event.target.value)}
      />
    </FormDialog>
  );
}

interface WorkflowDialogProps {
  state: LocalInferenceSetupState | null;
  hasUpdates: boolean;
  modelName: string;
  onClose: () => void;
  onChange: () => void;
}

function WorkflowDialog(props: WorkflowDialogProps) {
  const { state, hasUpdates, modelName, onClose, onChange } = props;
  const { localInference } = useRpc();
  const [pending, setPending] = useState<DialogAction>();
  const inspection = useMutation({
    ...localInference.control.mutationOptions(),
    meta: { showsFailure: true },
  });
  const act = async (action: DialogAction): Promise<void> => {
    setPending(action);
    const step = (state && findCurrentStep(state)) ?? 'device';
    const controller = {
      close: onClose,
      run: () => localInference.run.mutate(),
      async cancelAndClose() {
        const isCancelled = await localInference.cancel.mutate();
        if (isCancelled) onClose();
        return isCancelled;
      },
      control: (control) => localInference.control.mutate({ action: control }),
    } satisfies Parameters<typeof handleLocalInferenceDialogAction>[1];
    const report = (event: Parameters<typeof localInference.track.mutate>[0]): void =>
      void localInference.track.mutate(event).catch(() => {});
    await handleLocalInferenceDialogAction(action, controller, report, step);
    setPending(undefined);
  };
  const inspect = useEffectEvent(() => inspection.mutate({ action: 'inspect' }));
  useEffect(() => inspect(), []);

  const phase = state?.phase ?? 'inspecting_device';
  const isWorking = workingPhases.includes(phase);
  const button = (action: DialogAction, label: LabelKey, kind?: 'primary' | 'quiet') => (
    <Button kind={kind} isBusy={pending === action} onClick={() => void act(action)}>
      {t(label)}
    </Button>
  );
  return (
    <Dialog
      isOpen
      onClose={() => void act(phase === 'ready' ? 'finish' : 'defer')}
      title={modelName}
      description={t('localModel.text')}
      footer={
        <>
          {!isWorking && (
            <Button kind="quiet" className="mr-auto" onClick={onChange}>
              {t('localModel.source.change')}
            </Button>
          )}
          {phase === 'stopped' && hasUpdates && button('check_updates', 'localModel.update')}
          {state && <DialogButtons state={state} isWorking={isWorking} button={button} />}
        </>
      }
    >
      {state && <Progress state={state} isWorking={isWorking} />}
      {!state && (inspection.isSuccess || inspection.isError) && (
        <p role="alert" className="text-danger">
          {t('localModel.error.unsuited')}
        </p>
      )}
      {!state && inspection.isPending && <Spinner />}
    </Dialog>
  );
}

interface DialogButtonsProps {
  state: LocalInferenceSetupState;
  isWorking: boolean;
  button: (action: DialogAction, label: LabelKey, kind?: 'primary' | 'quiet') => ReactNode;
}

function DialogButtons({ state, isWorking, button }: DialogButtonsProps) {
  const { phase, steps: items } = state;
  if (phase === 'ready') {
    return (
      <>
        {button('stop', 'localModel.stop')}
        {button('finish', 'localModel.done', 'primary')}
      </>
    );
  }
  if (phase === 'ineligible') return button('defer', 'common.close');
  if (isWorking) {
    return (
      <>
        {button('cancel', 'common.cancel')}
        {phase === 'preparing_artifacts' && button('pause', 'localModel.pause')}
        {phase === 'paused'
          ? button('resume', 'localModel.resume', 'primary')
          : button('defer', 'localModel.background', 'primary')}
      </>
    );
  }
  const later = button('defer', 'localModel.later');
  if (['inspecting_device', 'checking_environment', 'stopping'].includes(phase)) return later;
  const isBlocked = items.device.status === 'failed' || items.environment.status === 'failed';
  if (isBlocked) {
    return (
      <>
        {later}
        {button('inspect', 'localModel.recheck', 'primary')}
      </>
    );
  }
  const isInstalled = items.artifacts.status === 'passed';
  const label = isInstalled ? 'localModel.start' : 'localModel.install';
  return (
    <>
      {later}
      {button('continue', phase === 'failed' ? 'localModel.retry' : label, 'primary')}
    </>
  );
}

function Progress({ state, isWorking }: { state: LocalInferenceSetupState; isWorking: boolean }) {
  const { phase, progress, error, downloadBytes, modelName } = state;
  if (phase === 'ready') return <Success modelName={modelName} />;
  const size =
    downloadBytes && !state.artifactDisposition
      ? t('localModel.size', { size: formatSize(downloadBytes) })
      : undefined;
  const problem = error && failureText(error.code, localModelFailures, 'localModel.error.general');
  const failed = problem && steps.find((name) => state.steps[name].status === 'failed');
  const detailOf = (name: SetupStepName): string | undefined => {
    if (name === failed) return problem;
    if (name === 'artifacts') return localInferencePhaseDetail(state) ?? size;
    const reason = setupProblems[state.steps[name].detail ?? ''];
    return reason && t(reason);
  };
  return (
    <>
      <ul>
        {steps.map((name) => (
          <LocalInferenceStepRow
            key={name}
            label={t(stepNames[name])}
            item={{ status: state.steps[name].status, detail: detailOf(name) }}
          />
        ))}
      </ul>
      {isWorking && (
        <progress
          aria-label={t('localModel.progress')}
          className="mt-2 h-1 w-full accent-accent"
          max={100}
          value={progress}
        />
      )}
      {problem && !failed && (
        <p role="alert" className="mt-2 text-danger">
          {problem}
        </p>
      )}
    </>
  );
}

/** Returns the step that runs, has failed or comes next. */
function findCurrentStep({ steps: items }: LocalInferenceSetupState): SetupStepName {
  return steps.find((name) => !['passed', 'warning'].includes(items[name].status)) ?? 'service';
}

function Success({ modelName }: { modelName: string }) {
  return (
    <div role="status" className="flex flex-col items-center gap-1 py-4 text-center">
      <span
        aria-hidden
        className="mb-3 grid size-20 place-items-center rounded-full bg-success/10 text-on-accent"
      >
        <span className="grid size-15 place-items-center rounded-full bg-success/25">
          <span className="grid size-10 place-items-center rounded-full bg-success">
            <Check size={20} />
          </span>
        </span>
      </span>
      <p className="font-medium">{t('localModel.ready')}</p>
      <p className="text-muted">{t('localModel.ready.text', { model: modelName })}</p>
    </div>
  );
}
