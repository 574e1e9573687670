import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'demoReplay.playing': {
    en: 'You are watching how this task was done.',
    zh: '您正在观看此任务的完成过程。',
  },
  'demoReplay.skip': { en: 'Skip to the result', zh: '直接查看结果' },
  'demoReplay.unfinished': {
    en: 'Could not save that you have watched this example.',
    zh: '无法保存您的观看记录。',
  },
} satisfies Texts;
