import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { soundNotificationsEnabledAtom } from '#renderer/platform/tasks/sound-notifications.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { SoundCueQueue } from '#renderer/platform/workbench/guards/sound-cues.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { taskOf } from '#renderer/platform/workbench/navigation.ts';
import { followTaskCues } from './task-cues.ts';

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

function isWatched(chatId: string): boolean {
  return document.hasFocus() && taskOf(mainNavigation.getCurrent()) === chatId;
}
