import type { Texts } from '../texts.ts';

/** The texts of the application's own updates. */
export const updateTexts = {
  'updates.title': { en: 'Updates', zh: '更新' },
  'updates.keywords': { en: 'new version upgrade release', zh: '新版本 升级 发布' },
  'updates.check': { en: 'Check for updates', zh: '检查更新' },
  'updates.checking': { en: 'Checking for updates…', zh: '正在检查更新…' },
  'updates.unknown': { en: 'Not checked yet', zh: '尚未检查' },
  'updates.none': { en: 'You have the newest version.', zh: '当前已是最新版本。' },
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
  'updates.reinstall': {
    en: 'A new version has to be installed by hand.',
    zh: '新版本需要手动安装。',
  },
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

  'debug.title': { en: 'Troubleshooting', zh: '故障排查' },
  'debug.keywords': { en: 'debug tools support', zh: '调试 工具 支持' },
  'debugAutoUpdate.label': { en: 'Look for updates automatically', zh: '自动检查更新' },
  'debugAutoUpdate.description': {
    en: 'New versions are loaded in the background. You decide when to restart.',
    zh: '在后台下载新版本，由您决定何时重启。',
  },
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
