import { useMutation, useQuery } from '@tanstack/react-query';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { CloudScheduleDefinition } from '#shared/cloud-schedules/records.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { ErrorCode } from '#shared/errors.ts';
import { type ScheduleDraft, ScheduleFiles, waitForFiles } from './schedule-files.tsx';
import {
  type CloudSchedules,
  type EditedCloudSchedule,
  requireConfirmed,
} from './use-cloud-schedules.ts';

/** Saves a task that also runs while the application is closed. Fails unless the change has taken effect. */
export function useSaveInBackground(
  { scope, actions }: CloudSchedules,
  edited: EditedCloudSchedule | undefined,
  draftId: string,
) {
  const { cloudTasks } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: async (definition: CloudScheduleDefinition) => {
      if (!actions || !scope) throw new Error('CAPABILITY_UNAVAILABLE' satisfies ErrorCode);
      if (edited) return requireConfirmed(await actions.update(edited, definition));
      const attachmentIds = await waitForFiles(cloudTasks, { scope, draftId });
      return requireConfirmed(await actions.create(definition, { draftId, attachmentIds }));
    },
  });
}

interface BackgroundFieldsProps {
  draft: ScheduleDraft;
  edited: EditedCloudSchedule | undefined;
  modeId: string | undefined;
  onModeChange: (modeId: string) => void;
}

/** The fields that only a task has which also runs while the application is closed. */
export function BackgroundFields({ draft, edited, modeId, onModeChange }: BackgroundFieldsProps) {
  const names = edited?.task.fileNames ?? [];
  return (
    <>
      <ModeSelect scope={draft.scope} modeId={modeId} onChange={onModeChange} />
      {!edited && <ScheduleFiles draft={draft} />}
      {names.length > 0 && (
        <p className="text-small text-muted">
          {t('cron.form.files.kept', { names: joinNames(names) })}
        </p>
      )}
      {edited && <ChangeWarning scope={draft.scope} edited={edited} />}
    </>
  );
}

interface PlaceSelectProps {
  isBackground: boolean;
  /** Why no task can run while the application is closed. */
  obstacle: CloudSchedules['obstacle'] | 'needs-folder';
  onChange: (isBackground: boolean) => void;
}

/** Asks whether a new task also runs while the application is closed, or says why it cannot. */
export function PlaceSelect({ isBackground, obstacle, onChange }: PlaceSelectProps) {
  const places = obstacle ? (['open'] as const) : (['open', 'closed'] as const);
  const place = isBackground ? 'closed' : 'open';
  return (
    <Select
      label={t('cron.form.place')}
      hint={t(obstacle ? `cron.form.place.${obstacle}` : `cron.form.place.${place}.text`)}
      value={place}
      options={places.map((value) => ({ value, label: t(`cron.form.place.${value}`) }))}
      onChange={(value) => onChange(value === 'closed')}
    />
  );
}

interface ModeSelectProps {
  scope: CloudScope;
  modeId: string | undefined;
  onChange: (modeId: string) => void;
}

/** Lets the user choose among the models that can work while the application is closed. */
function ModeSelect({ scope, modeId, onChange }: ModeSelectProps) {
  const modes = useQuery(useRpc().cloudTasks.models.queryOptions({ scope })).data ?? [];
  const options = modes.map(({ mode, name }) => ({ value: mode, label: name }));
  if (modeId && !modes.some(({ mode }) => mode === modeId))
    options.push({ value: modeId, label: t('cron.form.model.gone') });
  const standard = modes.find((mode) => mode.is_default) ?? modes[0];
  if (options.length === 0) return null;
  return (
    <Select
      label={t('cron.form.model')}
      value={modeId ?? standard?.mode}
      options={options}
      onChange={onChange}
    />
  );
}

/** Tells the user before they save that somebody else has changed or deleted the task. */
function ChangeWarning({ scope, edited }: { scope: CloudScope; edited: EditedCloudSchedule }) {
  const { task, baselineId } = edited;
  const { peekCloudSchedule } = useRpc().cron;
  const state = useQuery({
    ...peekCloudSchedule.queryOptions({ scope, taskId: task.id, baselineId }),
    refetchInterval: 15_000,
  }).data;
  if (!state?.changed) return null;
  return (
    <Notice tone="warning">
      {t(state.missing ? 'cron.taskNotFound' : 'cron.failure.changed')}
    </Notice>
  );
}
