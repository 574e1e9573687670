import type { Texts } from '../texts.ts';

/** Texts that the main process shows outside its windows. */
export const desktopTexts = {
  'desktop.fileAccess.denied': {
    en: 'macOS denied access to this file.',
    zh: 'macOS 拒绝了对此文件的访问。',
  },
  'desktop.fileAccess.guide': {
    en: 'Allow access in System Settings, under Privacy & Security > Files and Folders. Then try again.',
    zh: '请在“系统设置”的“隐私与安全性 > 文件与文件夹”中允许访问，然后重试。',
  },
  'desktop.fileAccess.openSettings': { en: 'Open System Settings', zh: '打开系统设置' },
  'desktop.saveAs': { en: 'Save as', zh: '另存为' },
  'desktop.copyLabel': { en: 'Copy', zh: '副本' },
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
    en: 'Some of your data was damaged. Everything that was still readable has been recovered.',
    zh: '部分数据已损坏，仍可读取的内容已全部恢复。',
  },
  'desktop.damagedFileKept': {
    en: 'A copy of the damaged file was saved as {file}.',
    zh: '损坏文件的副本已保存为 {file}。',
  },
  'quit.confirm.tasksRunning': { en: 'A task is still running.', zh: '仍有任务正在运行。' },
  'quit.confirm.tasksStop': {
    en: 'Quitting will stop it. Its progress so far will be saved.',
    zh: '退出将停止该任务，已有进度会保留。',
  },
  'quit.confirm.button.quit': { en: 'Quit', zh: '退出' },
  'quit.confirm.button.cancel': { en: 'Keep running', zh: '继续运行' },

  // The page that the browser shows after signing in.
  'auth.done.title': { en: 'You are signed in', zh: '登录成功' },
  'auth.done.text': {
    en: 'Go back to NuvikWork. You can close this page.',
    zh: '请返回努维办公，此页面可以关闭。',
  },
  'auth.failed.title': { en: 'You are not signed in yet', zh: '尚未登录' },
} satisfies Texts;
