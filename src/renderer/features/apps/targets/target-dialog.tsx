import type { ComponentType } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { AppTargetBinding } from '#renderer/platform/app-targets/target-resolver.ts';

export interface TargetPreparation {
  readonly status: 'waiting' | 'preparing' | 'preparation-failed';
  readonly binding?: AppTargetBinding;
  /** From 0 to 100, if the preparation tells. */
  readonly preparationProgress?: number;
  /** Says why the preparation has failed. */
  readonly error?: string;
}

interface Handlers {
  onConfirm: () => void;
  onCancel: () => void;
}

export interface ConfirmationProps extends Handlers {
  binding: AppTargetBinding;
  isPending: boolean;
  progress: number | undefined;
  error: string | undefined;
}

/** The dialogs that ask for an installation, by the type of the confirmation. */
export type ConfirmationRenderers = Partial<Record<string, ComponentType<ConfirmationProps>>>;

interface TargetDialogProps extends Handlers {
  preparation: TargetPreparation;
  renderers: ConfirmationRenderers;
}

/** Asks the user before something is enabled or installed for a task. */
export function TargetDialog({ preparation, renderers, onConfirm, onCancel }: TargetDialogProps) {
  const { binding, status } = preparation;
  if (!binding) return null;
  const isPending = status === 'preparing';
  const progress = isPending ? preparation.preparationProgress : undefined;
  const hasFailed = status === 'preparation-failed';
  const error = hasFailed
    ? (preparation.error ?? t('agents.taskDeeplink.prepareFailed'))
    : undefined;
  const Renderer = binding.confirmation && renderers[binding.confirmation.type];
  if (Renderer) {
    return <Renderer {...{ binding, isPending, progress, error, onConfirm, onCancel }} />;
  }
  const isInstallation = binding.preparation === 'install-required';
  const { displayName: name } = binding;
  const action = t(
    isInstallation ? 'agents.taskDeeplink.installAction' : 'agents.taskDeeplink.enableAction',
  );
  return (
    <Dialog
      isOpen
      isUnexpected
      onClose={onCancel}
      title={t('agents.taskDeeplink.confirmTitle')}
      description={
        isInstallation
          ? t('agents.taskDeeplink.installDescription', { name })
          : t('agents.taskDeeplink.enableDescription', { name })
      }
      footer={
        <>
          <Button onClick={onCancel}>{t('agents.taskDeeplink.cancel')}</Button>
          <Button kind="primary" isBusy={isPending} onClick={onConfirm}>
            {isPending
              ? t('agents.taskDeeplink.preparing')
              : hasFailed
                ? t('agents.taskDeeplink.retry')
                : action}
          </Button>
        </>
      }
    >
      {progress !== undefined && (
        <progress
          max={100}
          value={progress}
          aria-label={t('agents.taskDeeplink.preparing')}
          className="w-full accent-accent"
        />
      )}
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
    </Dialog>
  );
}
