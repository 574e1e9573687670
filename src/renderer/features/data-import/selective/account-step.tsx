import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SelectivePreviewView } from '#shared/data-import/selective-requests.ts';
import { targetName } from './distribution-texts.ts';
import type { SelectiveMigrationController } from './selective-migration-controller.ts';

interface AccountStepProps {
  controller: SelectiveMigrationController;
  view: SelectivePreviewView;
}

/** Lets the user choose the account that gets everything which is not assigned one by one. */
export function AccountStep({ controller, view }: AccountStepProps) {
  return (
    <RadioList
      label={t('selectiveMigration.account.title')}
      value={view.defaultTargetRef ?? ''}
      choices={view.targets.map((target) => ({
        value: target.targetRef,
        title: targetName(target),
        text: target.isCurrent ? t('selectiveMigration.account.current') : undefined,
      }))}
      onChange={(targetRef) => void controller.setDefault(targetRef)}
    />
  );
}
