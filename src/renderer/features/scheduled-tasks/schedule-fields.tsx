import { useAtomValue } from 'jotai';
import type { ChangeEvent } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { formatRunTime, nameOfWeekday } from '#renderer/platform/locale/describe-schedule.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { findScheduleProblem, listNextRuns } from '#shared/scheduled-tasks/occurrences.ts';
import {
  getOwnTimeZone,
  repeats,
  type ScheduleForm,
  toSchedule,
} from '#shared/scheduled-tasks/schedule-form.ts';

interface ScheduleFieldsProps {
  form: ScheduleForm;
  onChange: (form: ScheduleForm) => void;
}

const weekdays = ['1', '2', '3', '4', '5', '6', '0'];
const monthDays = Array.from({ length: 31 }, (_, index) => String(index + 1));

/** Lets the user choose a schedule in plain words, and shows its next runs or why it has none. */
export function ScheduleFields({ form, onChange }: ScheduleFieldsProps) {
  const { repeat } = form;
  const language = useAtomValue(languageAtom);
  const change = (fields: Partial<ScheduleForm>): void => onChange({ ...form, ...fields });
  const bind = (name: 'date' | 'time' | 'count' | 'expr' | 'tz') => ({
    label: t(`cron.form.${name}`),
    value: form[name],
    lang: language,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) => change({ [name]: target.value }),
  });
  return (
    <div className="flex flex-col gap-2">
      <div className="grid gap-4 sm:grid-cols-2">
        <div className={repeat === 'daily' || repeat === 'weekdays' ? undefined : 'sm:col-span-2'}>
          <Select
            label={t('cron.form.repeat')}
            value={repeat}
            options={repeats.map((value) => ({ value, label: t(`cron.repeat.${value}`) }))}
            onChange={(value) => change({ repeat: value })}
          />
        </div>
        {repeat === 'once' && <TextField type="date" {...bind('date')} />}
        {repeat === 'weekly' && (
          <Select
            label={t('cron.form.day')}
            value={form.weekday}
            options={weekdays.map((value) => ({ value, label: nameOfWeekday(value) }))}
            onChange={(weekday) => change({ weekday })}
          />
        )}
        {repeat === 'monthly' && (
          <Select
            label={t('cron.form.day')}
            value={form.monthDay}
            options={[
              ...monthDays.map((value) => ({ value, label: value })),
              { value: 'L', label: t('cron.form.lastDay') },
            ]}
            onChange={(monthDay) => change({ monthDay })}
          />
        )}
        {repeat === 'interval' && (
          <>
            <TextField type="number" min={1} {...bind('count')} />
            <Select
              label={t('cron.form.unit')}
              value={form.unit}
              options={(['minute', 'hour', 'day'] as const).map((value) => ({
                value,
                label: t(`cron.unit.${value}`),
              }))}
              onChange={(unit) => change({ unit })}
            />
          </>
        )}
        {repeat === 'cron' && (
          <TextField spellCheck={false} hint={t('cron.form.expr.hint')} {...bind('expr')} />
        )}
        {repeat !== 'cron' && repeat !== 'interval' && <TextField type="time" {...bind('time')} />}
        {hasZoneField(form) && <TextField spellCheck={false} {...bind('tz')} />}
      </div>
      <NextRuns form={form} />
    </div>
  );
}

/** Returns what keeps the schedule from being saved, in words. */
export function describeScheduleProblem(form: ScheduleForm): string | undefined {
  const schedule = toSchedule(form);
  const problem = schedule ? findScheduleProblem(schedule, Date.now()) : 'incomplete';
  return problem && t(`cron.problem.${problem}`);
}

function NextRuns({ form }: { form: ScheduleForm }) {
  const problem = describeScheduleProblem(form);
  const runs = problem ? [] : listNextRuns(toSchedule(form)!, 3);
  return (
    <p role="status" className={problem ? 'text-small text-danger' : 'text-small text-muted'}>
      {problem ??
        t('cron.form.nextRuns', {
          count: runs.length,
          times: runs.map((at) => formatRunTime(at)).join(' · '),
        })}
    </p>
  );
}

function hasZoneField({ repeat, tz }: ScheduleForm): boolean {
  return (
    repeat === 'cron' || (repeat !== 'once' && repeat !== 'interval' && tz !== getOwnTimeZone())
  );
}
