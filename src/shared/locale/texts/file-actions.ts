import type { Texts } from '../texts.ts';

export const fileActionTexts = {
  'fileActions.saveAs': { en: 'Save as', zh: '另存为' },
  'fileActions.saved': { en: 'Saved to {path}', zh: '已保存到 {path}' },
  'fileActions.saveFailed': {
    en: 'The file could not be saved there. Choose another folder, or check that the disk has room.',
    zh: '无法将文件保存到该位置。请选择其他文件夹，或检查磁盘空间。',
  },
  'fileActions.openWith': { en: 'Open with', zh: '打开方式' },
  'fileActions.default': { en: '{name} (default)', zh: '{name}（默认）' },
  'fileActions.searching': { en: 'Looking for programs…', zh: '正在查找程序…' },
  'fileActions.noPrograms': {
    en: 'No installed program opens this file',
    zh: '没有可打开此文件的程序',
  },
  'fileActions.listFailed': { en: 'The programs could not be listed', zh: '无法列出程序' },
  'fileActions.openFailed': {
    en: '{name} could not open the file. Try another program.',
    zh: '{name} 无法打开此文件，请尝试其他程序。',
  },
  'fileActions.tooLargeForApp': {
    en: 'The file is too large for this app. Open it with another program.',
    zh: '文件过大，此应用无法打开。请使用其他程序打开。',
  },
  'fileActions.busy': {
    en: 'The file is being opened elsewhere. Try again in a moment.',
    zh: '文件正在其他程序中打开，请稍后重试。',
  },
  'fileActions.appFailed': {
    en: 'The app could not open the file. Check in the installed apps that it is enabled.',
    zh: '应用无法打开此文件。请在已安装的应用中检查其是否已启用。',
  },
  'fileActions.copy': { en: 'Copy file', zh: '复制文件' },
  'fileActions.copyUnavailable': {
    en: 'Files cannot be copied on this desktop. Show the file in its folder and copy it there.',
    zh: '此桌面无法复制文件。请在文件夹中显示该文件，然后在那里复制。',
  },
  'fileActions.showInTree': { en: 'Show in the task’s files', zh: '在任务文件中显示' },
  'fileActions.notInTree': {
    en: 'This file is not in one of the task’s folders.',
    zh: '此文件不在该任务的文件夹中。',
  },
  'fileActions.exportText': { en: 'Export as plain text', zh: '导出为纯文本' },
} satisfies Texts;
