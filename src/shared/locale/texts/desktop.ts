import type { Texts } from '../texts.ts';

/** Texts that the main process shows outside its windows. */
export const desktopTexts = {
  'menuLinks.helpDocs': { en: 'Help', zh: '帮助文档' },
  'menuLinks.newUserGuide': { en: 'Getting started', zh: '新手指南' },
  'menuLinks.aboutUs': { en: 'About us', zh: '关于我们' },
  'desktop.fileAccess.denied': {
    en: 'macOS denied access to this file.',
    zh: 'macOS 拒绝了对此文件的访问。',
  },
  'desktop.fileAccess.guide': {
    en: 'Allow access in System Settings, Privacy & Security, Files & Folders, where the application may be called “Terminal”. Then try again.',
    zh: '请在“系统设置”的“隐私与安全性”>“文件与文件夹”中允许访问，本应用在那里可能显示为“终端”。然后重试。',
  },
  'desktop.fileAccess.openSettings': { en: 'Open System Settings', zh: '打开系统设置' },
  'desktop.userDirectory.denied': {
    en: 'Your tasks and settings cannot be read.',
    zh: '无法读取您的任务和设置。',
  },
  'desktop.userDirectory.guide': {
    en: 'They are in your user folder. Allow the application to access it in the system settings, then restart the application.',
    zh: '它们保存在您的用户文件夹中。请在系统设置中允许本应用访问该文件夹，然后重新启动应用。',
  },
  'desktop.userDirectory.openSettings': { en: 'Open settings', zh: '打开设置' },
  'desktop.userDirectory.restart': { en: 'Restart', zh: '重新启动' },
  'desktop.userDirectory.later': { en: 'Later', zh: '稍后' },
  'desktop.saveAs': { en: 'Save as', zh: '另存为' },
  'desktop.copyLabel': { en: 'Copy', zh: '副本' },
  'desktop.windowOpen': { en: 'The window is open.', zh: '窗口已打开。' },
  'desktop.openAddress': {
    en: 'Open this address in Chrome, Edge or Firefox: {address}',
    zh: '请用 Chrome、Edge 或 Firefox 打开此地址：{address}',
  },
  'workbench.closeUnknown': {
    en: 'It is not clear whether the tab was closed. Check it before you go on.',
    zh: '无法确定标签页是否已关闭。请先检查再继续。',
  },
  'workbench.closeUnknown.ok': { en: 'OK', zh: '确定' },
  'desktop.howToQuit': {
    en: 'To quit, press Ctrl+C here.',
    zh: '如需退出，请在此处按 Ctrl+C。',
  },
  'desktop.dataRecovered': {
    en: 'Some of your data was damaged. Everything that was still readable has been recovered.',
    zh: '部分数据已损坏，仍可读取的内容已全部恢复。',
  },
  'desktop.damagedFileKept': {
    en: 'A copy of the damaged file was saved as {file}. It is kept for up to 30 days.',
    zh: '损坏文件的副本已保存为 {file}，最多保留 30 天。',
  },
  'quit.confirm.tasksRunning': { en: 'A task is still running.', zh: '仍有任务正在运行。' },
  'quit.confirm.tasksStop': {
    en: 'Quitting will stop it. Its progress so far will be saved.',
    zh: '退出将停止该任务，已有进度会保留。',
  },
  'quit.confirm.button.quit': { en: 'Quit', zh: '退出' },
  'quit.confirm.button.cancel': { en: 'Keep running', zh: '继续运行' },
  'quit.goesOn.tasks': {
    en: 'Tasks in the background go on after you quit.',
    zh: '退出后，后台任务会继续执行。',
  },
  'quit.goesOn.schedules': {
    en: 'Schedules that also run while the application is closed go on after you quit.',
    zh: '退出后，设为“应用关闭时也运行”的定时任务会继续执行。',
  },
  'quit.goesOn.phones': {
    en: 'Your phone stays connected after you quit, for tasks in the background.',
    zh: '退出后，手机仍保持连接，可用于后台任务。',
  },
  'quit.goesOn.stopFailed': {
    en: 'The tasks in the background could not be stopped. If you quit now, they go on.',
    zh: '无法停止后台任务。如果现在退出，它们会继续执行。',
  },
  'quit.goesOn.button.stop': { en: 'Stop them and quit', zh: '停止并退出' },

  'quit.background.question': {
    en: 'Keep the application running in the background?',
    zh: '是否让应用在后台继续运行？',
  },
  'quit.background.detail': {
    en: 'Tasks and schedules go on, and the icon in the tray brings the window back. To stop being asked, choose in Settings, General.',
    zh: '任务和定时任务会继续执行，点击托盘图标可重新打开窗口。如不想每次询问，可在“设置 > 通用”中更改。',
  },
  'quit.background.button.continue': { en: 'Run in the background', zh: '在后台运行' },
  'quit.cloud.dirty': {
    en: 'This window has changes that are not saved yet.',
    zh: '此窗口有尚未保存的更改。',
  },
  'quit.cloud.unknown': {
    en: 'This window may have changes that are not saved yet.',
    zh: '此窗口可能有尚未保存的更改。',
  },

  // The page that the browser shows after signing in.
  'auth.done.title': { en: 'You are signed in', zh: '登录成功' },
  'auth.done.text': {
    en: 'Go back to NuvikWork. You can close this page.',
    zh: '请返回努维办公，此页面可以关闭。',
  },
  'auth.failed.title': { en: 'You are not signed in yet', zh: '尚未登录' },

  'tray.showWindow': { en: 'Open window', zh: '打开窗口' },
  'tray.newChat': { en: 'New task', zh: '新建任务' },
  'tray.pending': { en: 'Waiting for you', zh: '等待您处理' },
  'tray.recent': { en: 'Recent tasks', zh: '最近任务' },
  'tray.otherDevices': { en: 'On your other devices', zh: '其他设备上的任务' },
  'tray.update': { en: 'Update to {version}', zh: '更新到 {version}' },
  'tray.quit': { en: 'Quit', zh: '退出' },
  'tray.unread': {
    en: { one: '{name} – {count} new result', other: '{name} – {count} new results' },
    zh: '{name} – {count} 个新结果',
  },

  'notification.finished': { en: 'Finished', zh: '已完成' },
  'notification.failed': {
    en: 'Failed. Open the task to see why.',
    zh: '未能完成，打开任务查看原因。',
  },
  'notification.waiting': { en: 'Needs your answer', zh: '需要您回复' },
  'notification.diskSpace.title': { en: 'The disk is nearly full', zh: '磁盘空间即将用尽' },
  'notification.diskSpace.message': {
    en: 'Only {megabytes} MB are free. Free up some space, or your tasks can no longer be saved.',
    zh: '仅剩 {megabytes} MB 可用空间。请清理磁盘，否则将无法保存您的任务。',
  },
} satisfies Texts;
