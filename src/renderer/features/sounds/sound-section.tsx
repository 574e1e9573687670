import { useAtom } from 'jotai';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { soundNotificationsEnabledAtom } from '#renderer/platform/tasks/sound-notifications.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

export default function SoundSection() {
  const [isOn, setIsOn] = useAtom(soundNotificationsEnabledAtom);
  const title = t('sounds.setting');
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={t('sounds.setting.text')}>
        <Switch label={title} isOn={isOn} onChange={setIsOn} />
      </SettingsRow>
    </SettingsGroup>
  );
}
