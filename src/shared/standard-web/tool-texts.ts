import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'chat.step.listPageTools': { en: 'Looked at the open pages', zh: '已查看打开的页面' },
  'chat.step.listPageTools.now': { en: 'Looking at the open pages', zh: '正在查看打开的页面' },
  'chat.step.listPageTools.request': { en: 'Look at the open pages', zh: '查看打开的页面' },
  'chat.step.callPageTool': { en: 'Worked in the open page', zh: '已在打开的页面中操作' },
  'chat.step.callPageTool.now': { en: 'Working in the open page', zh: '正在打开的页面中操作' },
  'chat.step.callPageTool.request': { en: 'Work in the open page', zh: '在打开的页面中操作' },
} satisfies Texts;
