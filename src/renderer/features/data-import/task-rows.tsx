import { t } from '#renderer/platform/locale/t.ts';
import { CheckedRow } from './checked-row.tsx';
import { SettingsChoice } from '#renderer/platform/workbench/settings-row.tsx';
import type { ImportPreview } from '#shared/data-import/import-page.ts';
import type { TaskRange, TaskSelection } from '#shared/data-import/records.ts';

type Choice = TaskRange | 'projects' | 'none';

interface TaskRowsProps {
  preview: ImportPreview;
  value: TaskSelection | undefined;
  onChange: (value: TaskSelection | undefined) => void;
}

/** Lets the user choose tasks by their age or by project. */
export function TaskRows({ preview, value, onChange }: TaskRowsProps) {
  const { newCounts, importedTaskCount, projects } = preview;
  const summary = [
    newCounts.tasks > 0 && t('dataImport.tasks.new', { count: newCounts.tasks }),
    newCounts.schedules > 0 && t('dataImport.schedules.new', { count: newCounts.schedules }),
    importedTaskCount > 0 && t('dataImport.tasks.here', { count: importedTaskCount }),
  ];
  const text = summary.filter(Boolean).join(' · ');
  if (newCounts.tasks + newCounts.schedules === 0) return <p className="px-4 py-3">{text}</p>;

  const choose = (choice: Choice): void => {
    if (choice === 'none') onChange(undefined);
    else if (choice === 'projects') onChange({ mode: 'projects', projectIds: [] });
    else onChange({ mode: 'time', range: choice });
  };
  const toggle = (projectId: string): void => {
    if (value?.mode !== 'projects') return;
    const { projectIds } = value;
    const others = projectIds.filter((id) => id !== projectId);
    const isChosen = others.length < projectIds.length;
    onChange({ mode: 'projects', projectIds: isChosen ? others : [...others, projectId] });
  };
  const chosen = value?.mode === 'projects' ? value.projectIds : undefined;
  return (
    <>
      <SettingsChoice<Choice>
        title={t('dataImport.tasks.which')}
        text={text}
        value={value === undefined ? 'none' : value.mode === 'projects' ? 'projects' : value.range}
        options={[
          ...listRanges(preview),
          ...(projects.length > 0
            ? [{ value: 'projects' as const, label: t('dataImport.range.projects') }]
            : []),
          { value: 'none', label: t('dataImport.range.none') },
        ]}
        onChange={choose}
      />
      {chosen && (
        <fieldset aria-label={t('dataImport.projects')} className="px-4 py-2">
          {projects.map(({ projectId, name, taskCount, unassigned }) => (
            <CheckedRow
              key={projectId}
              title={unassigned ? t('dataImport.projects.none') : name}
              text={String(taskCount)}
              isChecked={chosen.includes(projectId)}
              onChange={() => toggle(projectId)}
            />
          ))}
        </fieldset>
      )}
    </>
  );
}

/** Leaves out ranges that make no difference. */
function listRanges({ ranges }: ImportPreview): { value: Choice; label: string }[] {
  return ranges
    .filter(({ taskCount }, index) => taskCount > 0 && taskCount !== ranges[index + 1]?.taskCount)
    .toReversed()
    .map(({ range, taskCount }) => ({
      value: range,
      label: `${t(`dataImport.range.${range}`)} (${taskCount})`,
    }));
}
