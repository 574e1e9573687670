import { useAtomValue } from 'jotai';
import type { ReactNode } from 'react';
import { cardFrame } from '../design/card.tsx';
import { classNames } from '../design/class-names.ts';
import { ListRow } from '../design/list.tsx';
import { Switch } from '../design/switch.tsx';
import { languageAtom } from '../locale/language.ts';
import { SettingsRow } from './settings-row.tsx';

interface SettingsActionGroupProps {
  disabled?: boolean;
  danger?: boolean;
  automaticDividers?: boolean;
  children: ReactNode;
}

/** Renders rows of actions as a group that can be disabled or marked as dangerous. */
export function SettingsActionGroup(props: SettingsActionGroupProps) {
  const { disabled, danger, automaticDividers, children } = props;
  const look = [danger && 'border-danger!', automaticDividers && 'divide-y divide-line'];
  return (
    <fieldset disabled={disabled} className={classNames('mb-8 min-w-0', cardFrame, ...look)}>
      {children}
    </fieldset>
  );
}

const statusColors = { success: 'text-success', warning: 'text-warning', error: 'text-danger' };

interface SettingsStatusRowProps {
  label: string;
  value?: string | null;
  isLoading?: boolean;
  status?: keyof typeof statusColors;
}

export function SettingsStatusRow({ label, value, isLoading, status }: SettingsStatusRowProps) {
  return (
    <SettingsRow title={label}>
      <span className={status ? statusColors[status] : 'text-muted'}>
        {isLoading ? '...' : value || '-'}
      </span>
    </SettingsRow>
  );
}

interface SlashCommandRowProps {
  command: { name: string; description: string; descriptionZh?: string; enabled: boolean };
  isToggling: boolean;
  onToggle: (isEnabled: boolean) => void;
}

export function SlashCommandRow({ command, isToggling, onToggle }: SlashCommandRowProps) {
  const isChinese = useAtomValue(languageAtom).startsWith('zh');
  const description = (isChinese && command.descriptionZh) || command.description;
  const title = `/${command.name}`;
  return (
    <ListRow title={title} text={<span title={description}>{description}</span>}>
      <Switch label={title} isOn={command.enabled} isDisabled={isToggling} onChange={onToggle} />
    </ListRow>
  );
}
