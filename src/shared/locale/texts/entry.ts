import type { Texts } from '../texts.ts';

/** What a person reads when the application does not start. Each cause has a title and a message. */
export const entryTexts = {
  'entry.alreadyRunning': { en: 'The application is already running.', zh: '应用已在运行。' },
  'entry.startupFailed.title': {
    en: 'Deps of the application are missing',
    zh: '应用缺少部分组件',
  },
  'entry.startupFailed.message': {
    en: 'Install it again, then start it. It is in {installPath}.\n\n{reason}',
    zh: '请重新安装应用后再启动。安装位置：{installPath}。\n\n{reason}',
  },
  'entry.historicalDataUnavailable.title': {
    en: 'Some of your data cannot be found or read',
    zh: '无法找到或读取部分数据',
  },
  'entry.historicalDataUnavailable.message': {
    en: 'Nothing was changed. Connect the drive it is on, or restore it from a backup, then start the application again. It was looked for here:\n\n{path}',
    zh: '未更改任何内容。请连接数据所在的磁盘，或从备份中恢复，然后重新启动应用。查找位置：\n\n{path}',
  },
  'entry.historicalDataChanged.title': {
    en: 'Your data was moved while the application was starting',
    zh: '应用启动时数据位置发生了变化',
  },
  'entry.historicalDataChanged.message': {
    en: 'Nothing was changed. Make sure that this folder is in its place, then start the application again:\n\n{path}',
    zh: '未更改任何内容。请确认此文件夹位于原来的位置，然后重新启动应用：\n\n{path}',
  },
  'entry.compatibleVersionRequired.title': {
    en: 'Your data needs a newer version of the application',
    zh: '您的数据需要更新版本的应用',
  },
  'entry.compatibleVersionRequired.message': {
    en: 'Nothing was changed. Install the latest version, then start the application again.',
    zh: '未更改任何内容。请安装最新版本，然后重新启动应用。',
  },
  'entry.otherDirectory.title': {
    en: 'The application cannot keep its data elsewhere',
    zh: '应用无法将数据保存到其他位置',
  },
  'entry.otherDirectory.message': {
    en: 'Start it without “--user-data-dir”. Its data is in {path}.',
    zh: '请去掉 “--user-data-dir” 后再启动。数据位于 {path}。',
  },
  'entry.inUseElsewhere.title': {
    en: 'The application is open on another computer',
    zh: '应用正在另一台计算机上运行',
  },
  'entry.inUseElsewhere.message': {
    en: 'Close it on “{host}”, then start it here. If it is not running there, delete this file first:\n\n{path}',
    zh: '请先在 “{host}” 上关闭应用，再在此处启动。如果它并未在那里运行，请先删除此文件：\n\n{path}',
  },
  'entry.silent.title': {
    en: 'The application is running but does not answer',
    zh: '应用正在运行，但没有响应',
  },
  'entry.silent.message': {
    en: 'End it with this command, then start it again. Your data is safe.\n\nkill -9 {pid}',
    zh: '请使用以下命令将其结束，然后重新启动。您的数据是安全的。\n\nkill -9 {pid}',
  },
  'entry.notWritable.title': {
    en: 'The application may not write to its own folder',
    zh: '应用无权写入自己的文件夹',
  },
  'entry.notWritable.message': {
    en: 'Give the folder back to your account with this command, then start the application again:\n\n{command}',
    zh: '请使用以下命令将文件夹归还给您的账户，然后重新启动应用：\n\n{command}',
  },
  'entry.readOnly.title': {
    en: 'The disk with your data can only be read',
    zh: '存放数据的磁盘为只读',
  },
  'entry.readOnly.message': {
    en: 'Make it writable, then start the application again. Your data is in {path}.',
    zh: '请将磁盘设为可写，然后重新启动应用。数据位于 {path}。',
  },
  'entry.diskFull.title': { en: 'The disk is full', zh: '磁盘已满' },
  'entry.diskFull.message': {
    en: 'Nothing was lost. Free some space on the disk with this folder, then start the application again:\n\n{path}',
    zh: '没有丢失任何数据。请在此文件夹所在的磁盘上释放一些空间，然后重新启动应用：\n\n{path}',
  },
  'entry.unknown.title': { en: 'The application could not start', zh: '应用无法启动' },
  'entry.unknown.message': {
    en: 'Start it again. If that does not help, the log may say more: {logs}\n\n{reason}',
    zh: '请重新启动应用。如果问题仍然存在，请查看日志：{logs}\n\n{reason}',
  },
} satisfies Texts;
