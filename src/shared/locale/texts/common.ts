import type { Texts } from '../texts.ts';

export const commonTexts = {
  'common.cancel': { en: 'Cancel', zh: '取消' },
  'common.close': { en: 'Close', zh: '关闭' },
  'common.retry': { en: 'Try again', zh: '重试' },
} satisfies Texts;
