import type { Texts } from '../texts.ts';

/** The texts of the application's own updates. */
export const updateTexts = {
  'updates.title': { en: 'Updates', zh: '更新' },
  'updates.keywords': { en: 'new version upgrade release', zh: '新版本 升级 发布' },
  'updates.check': { en: 'Check for updates', zh: '检查更新' },
  'updates.checking': { en: 'Checking for updates…', zh: '正在检查更新…' },
  'updates.unknown': { en: 'Not checked yet', zh: '尚未检查' },
  'updates.none': {
    en: 'You have the newest version, {version}.',
    zh: '当前已是最新版本 {version}。',
  },
  'updates.notPackaged': {
    en: 'This copy runs from its source code and does not update itself.',
    zh: '当前副本从源代码运行，不会自动更新。',
  },
  'updates.noSource': { en: 'No update source is set.', zh: '未设置更新来源。' },
  'updates.signedOut': { en: 'Sign in to check for updates.', zh: '请登录后检查更新。' },
  'updates.unavailable': {
    en: 'The update service can’t be reached. Try again later.',
    zh: '无法连接更新服务，请稍后重试。',
  },
  'updates.rejected': {
    en: 'The update was refused because it could not be verified. Your version stays as it is.',
    zh: '更新未通过验证，已被拒绝。当前版本保持不变。',
  },
  'updates.failed': {
    en: 'The update could not be installed: {reason}. Your version stays as it is.',
    zh: '无法安装更新：{reason}。当前版本保持不变。',
  },
  'updates.diskFull': {
    en: 'The disk has no space for the new version. Free some, and check again.',
    zh: '磁盘空间不足，无法安装新版本。请释放空间后重新检查。',
  },
  'updates.interrupted': {
    en: 'The new version could not be loaded. The next check tries again.',
    zh: '新版本下载失败，下次检查时会重试。',
  },
  'updates.reinstall': {
    en: 'A new version has to be installed by hand.',
    zh: '新版本需要手动安装。',
  },
  'updates.installerStarted': {
    en: 'The installer of the new version is open. Follow its steps, then restart the application.',
    zh: '新版本的安装程序已打开。请按提示完成安装，然后重启应用。',
  },
  'updates.showInstaller': { en: 'Show installer', zh: '显示安装程序' },
  'updates.download': { en: 'Download', zh: '下载' },
  'updates.available': { en: 'Version {version} is available.', zh: '有新版本 {version}。' },
  'updates.downloading': {
    en: 'Loading version {version}: {percent}%',
    zh: '正在下载版本 {version}：{percent}%',
  },
  'updates.installing': { en: 'Preparing version {version}…', zh: '正在准备版本 {version}…' },
  'updates.ready': { en: 'Version {version} is ready', zh: '版本 {version} 已就绪' },
  'updates.ready.text': {
    en: 'Restart to use it. Your tasks and settings stay.',
    zh: '重启后即可使用，任务和设置会保留。',
  },
  'updates.restarting': { en: 'Restarting…', zh: '正在重启…' },
  'updates.restart': { en: 'Restart', zh: '重启' },
  'updates.later': { en: 'Later', zh: '稍后' },
  'updates.notes': { en: 'What’s new', zh: '新功能' },
  'updates.notes.title': { en: 'What’s new in {version}', zh: '{version} 新功能' },

  'debugAutoUpdate.label': { en: 'Look for updates automatically', zh: '自动检查更新' },
  'debugAutoUpdate.description': {
    en: 'New versions are loaded in the background. You decide when to restart.',
    zh: '在后台下载新版本，由您决定何时重启。',
  },
  'debugTools.title': { en: 'Test tools', zh: '测试工具' },
  'debugDeepLink.title': { en: 'Open a link of the application', zh: '打开应用链接' },
  'debugDeepLink.open': { en: 'Enter link', zh: '输入链接' },
  'debugDeepLink.link': { en: 'Link', zh: '链接' },
  'debugDeepLink.run': { en: 'Open', zh: '打开' },
  'debugDeepLink.unsupported': {
    en: 'This is not a link of the application.',
    zh: '这不是本应用的链接。',
  },
  'debugDataManagement.clearChats': { en: 'Delete all tasks', zh: '删除所有任务' },
  'debugDataManagement.clearChats.text': {
    en: 'Also deletes the archive, the trash and the files in the tasks’ own folders. This can’t be undone.',
    zh: '同时删除归档、回收站以及任务自有文件夹中的文件，且无法撤销。',
  },
  'debugDataManagement.clearChats.action': { en: 'Delete all', zh: '全部删除' },
  'debugDataManagement.clearChatsSuccess': {
    en: 'All tasks have been deleted.',
    zh: '所有任务已删除。',
  },
  'debugProjectMigration.title': {
    en: 'Undo the change from groups to projects',
    zh: '撤销分组到项目的转换',
  },
  'debugProjectMigration.text': {
    en: 'Removes the projects that an older version made from groups. Their tasks stay.',
    zh: '移除旧版本由分组生成的项目，其中的任务会保留。',
  },
  'debugProjectMigration.reset': { en: 'Undo', zh: '撤销' },
  'debugProjectMigration.success': {
    en: 'Removed projects: {projectCount}. Tasks that are outside projects again: {chatCount}.',
    zh: '已移除 {projectCount} 个项目，{chatCount} 个任务已移出项目。',
  },
  'debugProjectMigration.alreadyReset': {
    en: 'There is nothing to undo.',
    zh: '没有可撤销的内容。',
  },
  'awareness.reflectionDebug': { en: 'Tidy the memory now', zh: '立即整理记忆' },
  'awareness.reflectionDebug.run': { en: 'Tidy', zh: '整理' },
  'awareness.reflectionDebugCompleted': { en: 'Finished: {status}', zh: '已完成：{status}' },
  'awareness.reflectionDebugFailed': { en: 'Failed: {error}', zh: '失败：{error}' },
  'debugUpdate.title': { en: 'Update tools', zh: '更新工具' },
  'debugUpdate.text': {
    en: 'Try what users see of an update. Nothing is installed.',
    zh: '预览用户看到的更新界面，不会安装任何内容。',
  },
  'debugUpdate.version': { en: 'Version', zh: '版本' },
  'debugUpdate.force': { en: 'Check now', zh: '立即检查' },
  'debugUpdate.auto': { en: 'Check as in the background', zh: '按后台方式检查' },
  'debugUpdate.notes': { en: 'Preview release notes', zh: '预览发布说明' },
  'debugUpdate.simulate': { en: 'Simulate a download', zh: '模拟下载' },
} as const satisfies Texts;
