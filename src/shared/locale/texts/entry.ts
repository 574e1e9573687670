import type { Texts } from '../texts.ts';

/** Texts for a failed start. Each cause has a title and a message. */
export const entryTexts = {
  'entry.alreadyRunning': { en: 'The application is already running.', zh: '应用已在运行。' },
  'entry.startupFailed.title': {
    en: 'Some files of {productName} are missing',
    zh: '{productName}缺少部分文件',
  },
  'entry.startupFailed.message': {
    en: 'Reinstall the application and try again. It is installed in {installPath}.\n\n{missingModules}',
    zh: '请重新安装应用后再启动。安装位置：{installPath}。\n\n{missingModules}',
  },
  'entry.historicalDataUnavailable.title': {
    en: 'Some of your data cannot be found or read',
    zh: '无法找到或读取部分数据',
  },
  'entry.historicalDataUnavailable.message': {
    en: 'Nothing was changed. Connect the drive that holds your data, or restore it from a backup, then start the application again. Expected location:\n\n{path}',
    zh: '未更改任何内容。请连接数据所在的磁盘，或从备份中恢复，然后重新启动应用。查找位置：\n\n{path}',
  },
  'entry.historicalDataChanged.title': {
    en: 'Your data was moved while the application was starting',
    zh: '应用启动时数据位置发生了变化',
  },
  'entry.historicalDataChanged.message': {
    en: 'Nothing was changed. Make sure that this folder exists, then start the application again:\n\n{path}',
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
    en: 'A custom data folder is not supported',
    zh: '不支持自定义数据文件夹',
  },
  'entry.otherDirectory.message': {
    en: 'Start it without “--user-data-dir”. Its data is in {path}.',
    zh: '请去掉 “--user-data-dir” 后再启动。数据位于 {path}。',
  },
  'entry.inUseElsewhere.title': {
    en: 'The application is open on another computer',
    zh: '应用正在另一台电脑上运行',
  },
  'entry.inUseElsewhere.message': {
    en: 'Close it on “{host}”, then start it here. If it is not running there, delete this file first:\n\n{path}',
    zh: '请先在 “{host}” 上关闭应用，再在此处启动。如果它并未在那里运行，请先删除此文件：\n\n{path}',
  },
  'entry.settingsFileUnreadable.title': {
    en: 'The application can’t read its settings file',
    zh: '应用无法读取其设置文件',
  },
  'entry.settingsFileUnreadable.message': {
    en: 'Make this file readable, or remove it, then start the application again:\n\n{path}\n\n{reason}',
    zh: '请确保此文件可以读取，或将其删除，然后重新启动应用：\n\n{path}\n\n{reason}',
  },
  'entry.silent.title': {
    en: 'The application is running but not responding',
    zh: '应用正在运行，但没有响应',
  },
  'entry.silent.message': {
    en: 'Force it to quit with this command, then start it again. Your data is safe.\n\n{command}',
    zh: '请使用以下命令将其结束，然后重新启动。您的数据是安全的。\n\n{command}',
  },
  'entry.notWritable.title': {
    en: 'The application can’t write to its data folder',
    zh: '应用无法写入数据文件夹',
  },
  'entry.notWritable.message': {
    en: 'Fix the folder’s permissions with this command, then start the application again:\n\n{command}',
    zh: '请使用以下命令修复文件夹权限，然后重新启动应用：\n\n{command}',
  },
  'entry.readOnly.title': {
    en: 'The disk with your data is read-only',
    zh: '存放数据的磁盘为只读',
  },
  'entry.readOnly.message': {
    en: 'Make it writable, then start the application again. Your data is in {path}.',
    zh: '请将磁盘设为可写，然后重新启动应用。数据位于 {path}。',
  },
  'entry.diskFull.title': { en: 'The disk is full', zh: '磁盘已满' },
  'entry.diskFull.message': {
    en: 'Nothing was lost. Free up space on the disk that holds this folder, then start the application again:\n\n{path}',
    zh: '没有丢失任何数据。请在此文件夹所在的磁盘上释放一些空间，然后重新启动应用：\n\n{path}',
  },
  'entry.unknown.title': { en: 'The application could not start', zh: '应用无法启动' },
  'entry.unknown.message': {
    en: 'Try starting it again. If the problem continues, check the logs in {logs}\n\n{reason}',
    zh: '请重新启动应用。如果问题仍然存在，请查看日志：{logs}\n\n{reason}',
  },
} satisfies Texts;
