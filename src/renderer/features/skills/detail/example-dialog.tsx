import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SkillExample } from '#shared/skills/skill-records.ts';

export const NO_PRESET_ID = 'no-preset';

interface ExampleSelection {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  skillName: string;
  examples: readonly SkillExample[];
  onSelect: (example: SkillExample) => void;
  onCancel?: () => void;
}

/** Returns what the dialog needs in which the user picks an example prompt. */
export function useExampleSelection(options: ExampleSelection) {
  const { open, onOpenChange, skillName, examples, onSelect, onCancel } = options;
  const [selectedId, setSelectedId] = useState<string>();
  const [wasOpen, setWasOpen] = useState(open);
  if (open !== wasOpen) {
    setWasOpen(open);
    setSelectedId(undefined);
  }
  const items: SkillExample[] = [
    ...examples,
    {
      id: NO_PRESET_ID,
      title: t('skills.skillExampleSelection.noPresetTitle'),
      description: t('skills.skillExampleSelection.noPresetDescription'),
      prompt: '',
    },
  ];
  const selected = items.find(({ id }) => id === selectedId);
  return {
    title: t('skills.skillExampleSelection.title', { skillName }),
    description: t('skills.skillExampleSelection.description'),
    items,
    selectedId: selected?.id,
    select: setSelectedId,
    cancel: (): void => {
      onCancel?.();
      onOpenChange(false);
    },
    confirm: (): void => {
      if (!selected) return;
      onSelect(selected);
      onOpenChange(false);
    },
  };
}

/** Lets the user start with an example of a skill, or with an empty message. */
export function ExampleDialog(props: ExampleSelection) {
  const { title, description, items, selectedId, select, cancel, confirm } =
    useExampleSelection(props);
  return (
    <Dialog
      isOpen={props.open}
      onClose={cancel}
      title={title}
      description={description}
      footer={
        <>
          <Button onClick={cancel}>{t('skills.skillExampleSelection.cancel')}</Button>
          <Button kind="primary" disabled={!selectedId} onClick={confirm}>
            {t('skills.skillExampleSelection.confirm')}
          </Button>
        </>
      }
    >
      <RadioList
        label={title}
        value={selectedId ?? ''}
        choices={items.map((item) => ({
          value: item.id,
          title: item.title,
          text: item.description,
        }))}
        onChange={select}
      />
    </Dialog>
  );
}
