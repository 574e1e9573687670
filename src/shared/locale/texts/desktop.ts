import type { Texts } from '../texts.ts';

/** What the main process says outside of its windows. */
export const desktopTexts = {
  'desktop.windowOpen': { en: 'The window is open.', zh: '窗口已打开。' },
  'desktop.openAddress': {
    en: 'Open this address in a browser: {address}',
    zh: '请在浏览器中打开此地址：{address}',
  },
  'desktop.howToQuit': {
    en: 'To quit, press Ctrl+C here.',
    zh: '如需退出，请在此处按 Ctrl+C。',
  },
  'desktop.dataRecovered': {
    en: 'Some of your data was damaged. Everything that could still be read has been saved.',
    zh: '部分数据已损坏，仍可读取的内容已全部保存。',
  },
  'desktop.damagedFileKept': {
    en: 'The damaged file is kept as {file}.',
    zh: '损坏的文件已保留：{file}。',
  },
  'quit.confirm.tasksRunning': { en: 'A task is still running.', zh: '仍有任务正在运行。' },
  'quit.confirm.tasksStop': {
    en: 'If you quit now, it stops. Everything it has written so far is kept.',
    zh: '现在退出会使其停止，已写出的内容会保留。',
  },
  'quit.confirm.button.quit': { en: 'Quit', zh: '退出' },
  'quit.confirm.button.cancel': { en: 'Keep running', zh: '继续运行' },
} satisfies Texts;
