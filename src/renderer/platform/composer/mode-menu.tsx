import { ListTodo, Zap } from 'lucide-react';
import { t } from '../locale/t.ts';
import type { InteractionMode } from './draft.ts';
import { QuietMenu } from './quiet-menu.tsx';

const icons = { agent: Zap, plan: ListTodo };

export function ModeMenu(props: {
  mode: InteractionMode;
  onChange: (mode: InteractionMode) => void;
}) {
  const { mode, onChange } = props;
  return (
    <QuietMenu
      isShort
      isUsual={mode === 'agent'}
      label={t('composer.mode')}
      value={t(`composer.mode.${mode}`)}
      icon={icons[mode]}
      entries={(['agent', 'plan'] as const).map((each) => ({
        icon: icons[each],
        label: t(`composer.mode.${each}`),
        description: t(`composer.mode.${each}.text`),
        isChecked: each === mode,
        onSelect: () => onChange(each),
      }))}
    />
  );
}
