import type { Texts } from '#shared/locale/texts.ts';

/** What remote clients show of a turn that has failed. */
export const mainTexts = {
  'remoteControl.localTurnFailed': {
    en: 'The task on this computer failed',
    zh: '本地会话执行失败',
  },
} satisfies Texts;
