import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'chat.step.commandTool': { en: 'Ran a command-line tool', zh: '已运行命令行工具' },
  'chat.step.commandTool.now': { en: 'Running a command-line tool', zh: '正在运行命令行工具' },
  'chat.step.commandTool.request': {
    en: 'Run a command-line tool with your files and accounts',
    zh: '使用您的文件和账号运行命令行工具',
  },
} satisfies Texts;
