import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'chat.step.commandTool': { en: 'Ran a program', zh: '已运行程序' },
  'chat.step.commandTool.now': { en: 'Running a program', zh: '正在运行程序' },
  'chat.step.commandTool.request': {
    en: 'Run a program with your files and accounts',
    zh: '使用您的文件和账号运行程序',
  },
} satisfies Texts;
