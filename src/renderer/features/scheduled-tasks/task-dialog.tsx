import { useMutation, useQuery } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { usePermissionMode } from '#renderer/platform/composer/use-permission-mode.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useWebSearchCheck } from '#renderer/platform/workbench/use-web-search-check.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';
import type { CloudScheduledTask } from '#shared/cloud-schedules/records.ts';
import { toSchedule, toSchedulerTrigger } from '#shared/cloud-schedules/trigger.ts';
import type { ScheduleTemplate } from '#shared/home/content.ts';
import type { ScheduledTask, UserTaskDefinition } from '#shared/scheduled-tasks/records.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { BackgroundFields, PlaceSelect, useSaveInBackground } from './background-fields.tsx';
import { describeScheduleProblem, ScheduleFields } from './schedule-fields.tsx';
import {
  getOwnTimeZone,
  toSchedule as readForm,
  toScheduleForm,
} from '#shared/scheduled-tasks/schedule-form.ts';
import { ScheduleTemplates, toTemplateSchedule } from './schedule-templates.tsx';
import {
  cloudFailureTexts,
  type CloudSchedules,
  type EditedCloudSchedule,
} from './use-cloud-schedules.ts';
import { taskFailureTexts } from './use-task-actions.ts';

/** Says where runs work: in a project, in a folder, or with neither in a new folder each. */
interface Workplace {
  localProjectId?: string | null;
  cwd?: string;
}

/** Instructions with these words make no sense in the new folder that a run gets otherwise. */
const speaksOfFolder = /\bthis folder\b|[此该]文件夹|这个文件夹/i;

const accesses = ['ask', 'folder', 'full'] as const;
type Access = (typeof accesses)[number];

interface TaskDialogProps {
  task?: ScheduledTask;
  /** A task that also runs while the application is closed. */
  edited?: EditedCloudSchedule;
  cloud: CloudSchedules;
  onClose: () => void;
}

/** Creates a task, or edits the given one. */
export function TaskDialog({ task, edited, cloud, onClose }: TaskDialogProps) {
  const { cron } = useRpc();
  const isNew = !task && !edited;
  const storedSchedule = edited ? toStoredSchedule(edited.task) : task?.schedule;
  const [name, setName] = useState((edited?.task ?? task)?.name ?? '');
  const [message, setMessage] = useState(edited?.task.prompt ?? task?.payload.message ?? '');
  const [wantsBackground, setWantsBackground] = useState(edited !== undefined);
  const [modeId, setModeId] = useState(edited?.task.modeId);
  const [draftId] = useState(() => crypto.randomUUID());
  const [storedForm] = useState(() => toScheduleForm(storedSchedule));
  const [scheduleForm, setScheduleForm] = useState(storedForm);
  const [workplace, setWorkplace] = useState<Workplace>({
    localProjectId: task?.localProjectId,
    cwd: task?.payload.cwd,
  });
  const [chosenModel, setModel] = useState(task?.payload.model);
  const [isChecked, setIsChecked] = useState(false);
  const [template, setTemplate] = useState<ScheduleTemplate>();
  const needsFolder =
    speaksOfFolder.test(message) || (template?.needsFolder === true && message === template.prompt);
  // In the background, a task works in a folder of its own.
  const isBackground = edited !== undefined || (wantsBackground && !needsFolder);
  const isFolderMissing =
    needsFolder && !isBackground && !workplace.cwd && !workplace.localProjectId;
  const ensureWebSearch = useWebSearchCheck();
  const track = usePageTracking();
  const { models, current } = useCurrentModel(undefined);
  const model = chosenModel ?? current?.key;
  const [access, setAccess] = useState<Access>(task ? (task.agreedAccess ?? 'ask') : 'folder');
  const accessText = useAccessText(access);
  const save = useMutation({
    meta: { showsFailure: true },
    mutationFn: (definition: UserTaskDefinition) =>
      task
        ? cron.update.mutate({ id: task.id, definition, expectedRevision: task.taskRevision })
        : cron.create.mutate(definition),
  });
  const saveInBackground = useSaveInBackground(cloud, edited, draftId);
  const isSaving = save.isPending || saveInBackground.isPending;
  const submit = (): void => {
    setIsChecked(true);
    // An untouched schedule is sent as it is stored: the fields round times to the minute, and its date may be past.
    const kept = scheduleForm === storedForm ? storedSchedule : undefined;
    const schedule =
      kept ?? (describeScheduleProblem(scheduleForm) ? undefined : readForm(scheduleForm));
    if (isSaving || !schedule || !name.trim() || !message.trim() || isFolderMissing) return;
    if (isBackground) {
      const zone = { now: new Date(), ownZone: getOwnTimeZone() };
      const trigger = (kept && edited?.task.trigger) || toSchedulerTrigger(schedule, zone);
      saveInBackground.mutate({ name, prompt: message, trigger, modeId }, { onSuccess: onClose });
      return;
    }
    const { localProjectId, cwd } = workplace;
    const agreedAccess = access === 'ask' ? null : access;
    const payload = { message, model, cwd };
    save.mutate({ name, schedule, localProjectId, agreedAccess, payload }, { onSuccess: onClose });
  };
  const fillFrom = async (chosen: ScheduleTemplate): Promise<void> => {
    const isOwn = (value: string, proposed = ''): boolean =>
      value.trim() !== '' && value !== proposed;
    const question = {
      title: t('cron.templates.replace'),
      action: t('cron.templates.replace.action'),
    };
    const isWritten = isOwn(name, template?.title) || isOwn(message, template?.prompt);
    if (isWritten && !(await confirm(question))) return;
    if (chosen.needsWeb && !(await ensureWebSearch())) return;
    track({ event_type: CRON_EVENTS.PROMPT_TEMPLATE_USE, template_id: chosen.id });
    setTemplate(chosen);
    setName(chosen.title);
    setMessage(chosen.prompt);
    setScheduleForm(toTemplateSchedule(chosen));
  };
  const modelOptions = models.map(({ key, displayName }) => ({ value: key, label: displayName }));
  if (model && !models.some(({ key }) => key === model)) {
    modelOptions.push({ value: model, label: t('cron.form.model.gone') });
  }
  return (
    <FormDialog
      title={t(isNew ? 'cron.new' : 'cron.edit.title')}
      action={t('cron.save')}
      error={describeFailure(save.error, saveInBackground.error)}
      isBusy={isSaving}
      onSubmit={submit}
      onClose={onClose}
    >
      {isNew && (
        <ScheduleTemplates chosenId={template?.id} onChoose={(chosen) => void fillFrom(chosen)} />
      )}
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
      <ScheduleFields form={scheduleForm} onChange={setScheduleForm} />
      {isBackground && cloud.scope && (
        <BackgroundFields
          draft={{ scope: cloud.scope, draftId }}
          edited={edited}
          modeId={modeId}
          onModeChange={setModeId}
        />
      )}
      {!isBackground && (
        <WorkplaceSelect
          workplace={workplace}
          isMissing={isFolderMissing}
          isChecked={isChecked}
          onChange={setWorkplace}
        />
      )}
      {/* Whoever saves the task agrees to the access, so the summary says it also while the fields are folded. */}
      {(isNew || !isBackground) && (
        <FoldedFields
          title={t('cron.form.more')}
          summary={[
            t(`cron.form.place.${isBackground ? 'closed' : 'open'}`),
            ...(isBackground ? [] : [accessText]),
          ].join(' · ')}
        >
          {isNew && cloud.scope && (
            <PlaceSelect
              isBackground={isBackground}
              obstacle={needsFolder ? 'needs-folder' : cloud.obstacle}
              onChange={setWantsBackground}
            />
          )}
          {!isBackground && <AccessSelect access={access} onChange={setAccess} />}
          {!isBackground && model && (
            <Select
              label={t('cron.form.model')}
              value={model}
              options={modelOptions}
              onChange={setModel}
            />
          )}
        </FoldedFields>
      )}
    </FormDialog>
  );
}

interface FoldedFieldsProps {
  title: string;
  /** The values of the fields, in words. */
  summary: string;
  children: ReactNode;
}

function FoldedFields({ title, summary, children }: FoldedFieldsProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <details
      className="rounded-card border border-line"
      onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}
    >
      <summary className="rounded-card px-3 py-2 hover:bg-hover">
        <span className="font-medium">{title}</span>
        {!isOpen && <span className="block pl-4 text-small text-muted">{summary}</span>}
      </summary>
      {isOpen && <div className="flex flex-col gap-4 px-3 pt-2 pb-3">{children}</div>}
    </details>
  );
}

function toStoredSchedule({ trigger }: CloudScheduledTask): Schedule | null {
  return trigger && toSchedule(trigger);
}

function describeFailure(local: Error | null, background: Error | null): string | undefined {
  if (local) return failureText(local, taskFailureTexts);
  return background ? failureText(background, cloudFailureTexts) : undefined;
}

/** Says what the agent does without asking. */
function useAccessText(access: Access): string {
  const status = useQuery(useRpc().sandbox.getStatus.queryOptions()).data;
  const isSandboxed = status?.environment === 'vzx' && status.sandbox.available;
  const isUnconfined = access === 'folder' && !isSandboxed;
  return t(isUnconfined ? 'cron.access.folder.unconfined' : `cron.access.${access}.text`);
}

/** Lets the user agree once to what would otherwise wait for an approval during each run. */
function AccessSelect({ access, onChange }: { access: Access; onChange: (next: Access) => void }) {
  const text = useAccessText(access);
  const isFullOffered = usePermissionMode()?.offered.includes('full_access');
  const offered = accesses.filter((each) => each !== 'full' || isFullOffered || access === each);
  return (
    <Select
      label={t('cron.form.access')}
      hint={text}
      value={access}
      options={offered.map((value) => ({ value, label: t(`cron.access.${value}`) }))}
      onChange={onChange}
    />
  );
}

function WorkplaceSelect({
  workplace,
  isMissing,
  isChecked,
  onChange,
}: {
  workplace: Workplace;
  /** True if the instructions speak of a folder, and none is chosen. */
  isMissing: boolean;
  isChecked: boolean;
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
      hint={isMissing ? t('cron.templates.chooseFolder') : undefined}
      error={isMissing && isChecked ? t('cron.templates.chooseFolder') : undefined}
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
