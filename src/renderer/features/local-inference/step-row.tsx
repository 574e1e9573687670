import {
  Circle,
  CircleCheck,
  CirclePause,
  CircleX,
  type LucideIcon,
  TriangleAlert,
} from 'lucide-react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type {
  LocalInferenceSetupState,
  SetupStep,
  SetupStepStatus,
} from '#shared/local-inference/setup-state.ts';

const looks: Record<SetupStepStatus, { icon?: LucideIcon; color: string; label: LabelKey }> = {
  pending: { icon: Circle, color: 'text-faint', label: 'localModel.status.pending' },
  running: { color: 'text-muted', label: 'localModel.status.current' },
  paused: { icon: CirclePause, color: 'text-muted', label: 'localModel.status.paused' },
  passed: { icon: CircleCheck, color: 'text-success', label: 'localModel.status.passed' },
  warning: { icon: TriangleAlert, color: 'text-warning', label: 'localModel.status.warning' },
  failed: { icon: CircleX, color: 'text-danger', label: 'localModel.status.failure' },
};

interface StepRowProps {
  item: SetupStep;
  label: string;
  /** Puts the detail beside the label while there is room. */
  isDetailInline?: boolean;
}

/** Shows one step of the set-up with its status. */
export function LocalInferenceStepRow({ item, label, isDetailInline = false }: StepRowProps) {
  const { status, detail } = item;
  const { icon: Icon, color, label: statusLabel } = looks[status];
  const isProblem = status === 'failed' || status === 'warning';
  return (
    <li className="flex items-start gap-2.5 py-2" data-status={status}>
      <span role="img" aria-label={t(statusLabel)} className={classNames('mt-0.5', color)}>
        {Icon ? <Icon size={16} aria-hidden /> : <Spinner />}
      </span>
      <div className={classNames('min-w-0 flex-1', isDetailInline && 'flex flex-wrap gap-x-3')}>
        <p>{label}</p>
        {detail && (
          <p
            className={classNames(
              'text-small',
              isProblem ? 'wrap-anywhere whitespace-pre-wrap' : 'truncate text-muted',
            )}
          >
            {detail}
          </p>
        )}
      </div>
    </li>
  );
}

/** Returns what the download and installation are doing, or undefined before they begin. */
export function localInferencePhaseDetail({
  phase,
  artifactDisposition,
}: Pick<LocalInferenceSetupState, 'phase' | 'artifactDisposition'>): string | undefined {
  if (artifactDisposition === 'restored') return t('localModel.restoredArtifacts');
  if (artifactDisposition === 'prepared') return t('localModel.preparedArtifacts');
  if (phase === 'restoring_artifacts') return t('localModel.restoringArtifacts');
  if (phase === 'preparing_artifacts') return t('localModel.preparingArtifacts');
  if (phase === 'paused') return t('localModel.pausedArtifacts');
  if (phase === 'installing_runtime') return t('localModel.installingRuntime');
  return undefined;
}
