import { CheckedRow } from './checked-row.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { ImportableResource } from '#shared/data-import/import-page.ts';

interface ResourceRowsProps {
  /** All of one kind. */
  list: readonly ImportableResource[];
  excluded: readonly ImportableResource[];
  onChange: (excluded: readonly ImportableResource[]) => void;
}

/** Lets the user leave out skills, plugins or connectors. */
export function ResourceRows({ list, excluded, onChange }: ResourceRowsProps) {
  const kind = list[0]!.kind;
  const toggle = (resource: ImportableResource): void => {
    const others = excluded.filter((other) => other !== resource);
    onChange(others.length < excluded.length ? others : [...others, resource]);
  };
  return (
    <fieldset aria-label={t(`dataImport.kind.${kind}`)} className="px-4 py-2">
      {list.map((resource) => {
        const { id, name, state } = resource;
        return (
          <CheckedRow
            key={id}
            title={name}
            text={state === 'new' ? undefined : t(`dataImport.state.${state}`)}
            isChecked={state === 'new' && !excluded.includes(resource)}
            isDisabled={state !== 'new'}
            onChange={() => toggle(resource)}
          />
        );
      })}
      {kind !== 'skill' && (
        <p className="py-1 text-small text-muted">{t('dataImport.kind.switchedOff')}</p>
      )}
    </fieldset>
  );
}
