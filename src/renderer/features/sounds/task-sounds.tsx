import { useAtom, useAtomValue } from 'jotai';
import { useEffect } from 'react';
import * as z from 'zod';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { SoundCueQueue } from '#renderer/platform/workbench/guards/sound-cues.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { followTaskCues } from './task-cues.ts';

const soundNotificationsEnabledAtom = storedAtom('sound-notifications', z.boolean(), false);

const sounds = {
  finished: { url: new URL('finished.wav', import.meta.url).href, volume: 0.5 },
  attention: { url: new URL('attention.wav', import.meta.url).href, volume: 0.6 },
};

/** Plays a sound when a task in the background finishes, fails or needs an answer. */
export function TaskSounds(): null {
  const sidebar = useSidebarStore();
  const isEnabled = useAtomValue(soundNotificationsEnabledAtom);
  useEffect(() => {
    if (!isEnabled) return undefined;
    return followTaskCues({ sidebar, queue: new SoundCueQueue({ sounds }), isWatched });
  }, [sidebar, isEnabled]);
  return null;
}

export function SoundSection() {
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

function isWatched(chatId: string): boolean {
  const view = mainNavigation.getCurrent();
  return document.hasFocus() && view.type === 'chat' && view.chatId === chatId;
}
