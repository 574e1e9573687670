import { FolderLock, Hand, ScanSearch, ShieldOff } from 'lucide-react';
import { t } from '../locale/t.ts';
import { QuietMenu } from './quiet-menu.tsx';
import { usePermissionMode } from './use-permission-mode.ts';

const icons = {
  request_approval: Hand,
  restricted_access: FolderLock,
  auto_review: ScanSearch,
  full_access: ShieldOff,
};

export function PermissionMenu() {
  const permission = usePermissionMode();
  if (!permission) return null;
  const { mode, offered, setMode } = permission;
  return (
    <QuietMenu
      isShort
      isWarning={mode === 'full_access'}
      label={t('composer.permission')}
      value={t(`composer.permission.${mode}`)}
      icon={icons[mode]}
      entries={[
        { heading: t('composer.permission.scope') },
        ...offered.map((each) => ({
          icon: icons[each],
          label: t(`composer.permission.${each}`),
          description: t(`composer.permission.${each}.text`),
          isChecked: each === mode,
          onSelect: () => setMode(each),
        })),
      ]}
    />
  );
}
