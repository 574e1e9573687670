import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { usePermissionMode } from '#renderer/platform/composer/use-permission-mode.ts';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';
import type { ScheduledTask, UserTaskDefinition } from '#shared/scheduled-tasks/records.ts';
import { describeScheduleProblem, ScheduleFields } from './schedule-fields.tsx';
import { toSchedule, toScheduleForm } from './schedule-form.ts';
import { taskFailureTexts } from './use-task-actions.ts';

/** Says where runs work: in a project, in a folder, or with neither in a new folder each. */
interface Workplace {
  localProjectId?: string | null;
  cwd?: string;
}

const accesses = ['ask', 'folder', 'full'] as const;
type Access = (typeof accesses)[number];

/** Creates a task, or edits the given one. */
export function TaskDialog({ task, onClose }: { task?: ScheduledTask; onClose: () => void }) {
  const { cron } = useRpc();
  const [name, setName] = useState(task?.name ?? '');
  const [message, setMessage] = useState(task?.payload.message ?? '');
  const [storedForm] = useState(() => toScheduleForm(task?.schedule));
  const [scheduleForm, setScheduleForm] = useState(storedForm);
  const [workplace, setWorkplace] = useState<Workplace>({
    localProjectId: task?.localProjectId,
    cwd: task?.payload.cwd,
  });
  const [chosenModel, setModel] = useState(task?.payload.model);
  const [isChecked, setIsChecked] = useState(false);
  const { models, current } = useCurrentModel(undefined);
  const model = chosenModel ?? current?.key;
  const [access, setAccess] = useState<Access>(task ? (task.agreedAccess ?? 'ask') : 'folder');
  const save = useMutation({
    meta: { showsFailure: true },
    mutationFn: (definition: UserTaskDefinition) =>
      task
        ? cron.update.mutate({ id: task.id, definition, expectedRevision: task.taskRevision })
        : cron.create.mutate(definition),
  });
  const submit = (): void => {
    setIsChecked(true);
    // An untouched schedule is sent as it is stored: the fields round times to the minute, and its date may be past.
    const kept = scheduleForm === storedForm ? task?.schedule : undefined;
    const schedule =
      kept ?? (describeScheduleProblem(scheduleForm) ? undefined : toSchedule(scheduleForm));
    if (save.isPending || !schedule || !name.trim() || !message.trim()) return;
    const { localProjectId, cwd } = workplace;
    const agreedAccess = access === 'ask' ? null : access;
    const payload = { message, model, cwd };
    save.mutate({ name, schedule, localProjectId, agreedAccess, payload }, { onSuccess: onClose });
  };
  const modelOptions = models.map(({ key, displayName }) => ({ value: key, label: displayName }));
  if (model && !models.some(({ key }) => key === model)) {
    modelOptions.push({ value: model, label: t('cron.form.model.gone') });
  }
  return (
    <FormDialog
      title={t(task ? 'cron.edit.title' : 'cron.new')}
      action={t('cron.save')}
      error={save.isError ? failureText(save.error, taskFailureTexts) : undefined}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('cron.form.name')}
        maxLength={200}
        value={name}
        error={isChecked && !name.trim() ? t('cron.form.name.missing') : undefined}
        onChange={({ target }) => setName(target.value)}
      />
      <TextArea
        label={t('cron.form.instructions')}
        hint={t('cron.form.instructions.hint')}
        value={message}
        error={isChecked && !message.trim() ? t('cron.form.instructions.missing') : undefined}
        onChange={({ target }) => setMessage(target.value)}
      />
      {/* Whoever saves the task agrees to this, so it is in sight before the rest. */}
      <AccessSelect access={access} onChange={setAccess} />
      <ScheduleFields form={scheduleForm} onChange={setScheduleForm} />
      <div className="grid gap-4 sm:grid-cols-2">
        <WorkplaceSelect workplace={workplace} onChange={setWorkplace} />
        {model && (
          <Select
            label={t('cron.form.model')}
            value={model}
            options={modelOptions}
            onChange={setModel}
          />
        )}
      </div>
    </FormDialog>
  );
}

/** Lets the user agree once to what would otherwise wait for an approval during each run. */
function AccessSelect({ access, onChange }: { access: Access; onChange: (next: Access) => void }) {
  const status = useQuery(useRpc().sandbox.getStatus.queryOptions()).data;
  const isSandboxed = status?.environment === 'vzx' && status.sandbox.available;
  const isFullOffered = usePermissionMode()?.offered.includes('full_access');
  const offered = accesses.filter((each) => each !== 'full' || isFullOffered || access === each);
  const isUnconfined = access === 'folder' && !isSandboxed;
  return (
    <Select
      label={t('cron.form.access')}
      hint={t(isUnconfined ? 'cron.access.folder.unconfined' : `cron.access.${access}.text`)}
      value={access}
      options={offered.map((value) => ({ value, label: t(`cron.access.${value}`) }))}
      onChange={onChange}
    />
  );
}

function WorkplaceSelect({
  workplace,
  onChange,
}: {
  workplace: Workplace;
  onChange: (next: Workplace) => void;
}) {
  const { localProjectId, cwd } = workplace;
  const projects = useSidebarContent()?.projects ?? [];
  const pick = useMutation({
    ...useRpc().files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths: [picked] }) => picked && onChange({ cwd: picked.path }),
  });
  const choose = (value: string): void => {
    if (value === 'browse')
      pick.mutate({ type: 'folders', title: t('home.chooseFolder'), multiSelect: false });
    else if (value === 'new') onChange({});
    else if (projects.some(({ id }) => id === value)) onChange({ localProjectId: value });
  };
  return (
    <Select
      label={t('cron.form.folder')}
      value={cwd ? 'folder' : (localProjectId ?? 'new')}
      options={[
        { value: 'new', label: t('cron.form.folder.new') },
        ...projects.map(({ id, name }) => ({ value: id, label: name })),
        ...(cwd ? [{ value: 'folder', label: cwd.split(/[\\/]/).findLast(Boolean) ?? cwd }] : []),
        { value: 'browse', label: t('home.chooseFolder') },
      ]}
      onChange={choose}
    />
  );
}
