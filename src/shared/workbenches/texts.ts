import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'workbenchMarket.title': { en: 'Task apps', zh: '任务应用' },
  'workbenchMarket.text': {
    en: 'Unlike other apps, a task app works only in the tasks for which you choose it. It brings tools and instructions for one kind of work, and often a page beside the conversation.',
    zh: '任务应用与其他应用不同，只在您选用它的任务中起作用。它为某类工作提供专用的工具和说明，通常还会在对话旁显示页面。',
  },
  'workbenchMarket.search': { en: 'Search task apps', zh: '搜索任务应用' },
  'workbenchMarket.loading': { en: 'Loading the task apps', zh: '正在加载任务应用' },
  'workbenchMarket.installFile': { en: 'Install from a file…', zh: '从文件安装…' },
  'workbenchMarket.file.title': { en: 'Install “{name}”?', zh: '安装“{name}”？' },
  'workbenchMarket.updateTitle': { en: 'Update “{name}”?', zh: '更新“{name}”？' },
  'workbenchMarket.file.trust': {
    en: 'Nobody has checked this task app. Its code and instructions can give your agent work, so install it only if you trust its author.',
    zh: '此任务应用未经审核，其代码和说明可以给您的助手安排工作。请仅在信任其作者时安装。',
  },
  'workbenchMarket.file.replaces': {
    en: 'It replaces “{name}”, version {version}.',
    zh: '它将替换“{name}”{version} 版。',
  },
  'workbenchMarket.file.servers': {
    en: 'It exchanges data with these websites: {names}',
    zh: '它会与以下网站交换数据：{names}',
  },
  'workbenchMarket.file.allServers': {
    en: 'It can exchange data with any website.',
    zh: '它可以与任何网站交换数据。',
  },
  'workbenchMarket.file.account': {
    en: 'It reads and changes data of your account: {names}',
    zh: '它会读取和更改您账号中的数据：{names}',
  },
  'workbenchMarket.shareNamed': { en: 'Save {name} as a file', zh: '将 {name} 保存为文件' },
  'workbenchMarket.installed': { en: 'Installed', zh: '已安装' },
  'workbenchMarket.offered': { en: 'Available', zh: '可安装' },
  'workbenchMarket.noMatch': { en: 'No matching task apps', zh: '没有匹配的任务应用' },
  'workbenchMarket.empty': { en: 'No task apps on offer yet', zh: '暂无可安装的任务应用' },
  'workbenchMarket.cached': {
    en: 'The market cannot be reached. These are the task apps it offered last. You can install them once it is back.',
    zh: '无法连接市场。以下是上次获取的任务应用，恢复连接后即可安装。',
  },
  'workbenchMarket.unreachable': {
    en: 'The market cannot be reached right now.',
    zh: '目前无法连接市场。',
  },
  'workbenchMarket.version': { en: 'Version {version}', zh: '{version} 版' },
  'workbenchMarket.progress': {
    en: 'Installing {name}: {percent} %',
    zh: '正在安装 {name}：{percent}%',
  },
  'workbenchMarket.cancel': { en: 'Cancel the installation of {name}', zh: '取消安装 {name}' },
  'workbenchMarket.installedNow': {
    en: '“{name}” is installed.',
    zh: '“{name}”已安装。',
  },
  'workbenchMarket.updatedNow': {
    en: '“{name}” is up to date.',
    zh: '“{name}”已更新。',
  },
  'workbenchMarket.useShort': { en: 'Use', zh: '使用' },
  'workbenchMarket.useNamed': { en: 'Use {name} in a new task', zh: '在新任务中使用 {name}' },
  'workbenchMarket.uninstall': { en: 'Remove', zh: '卸载' },
  'workbenchMarket.uninstallNamed': { en: 'Remove {name}', zh: '卸载 {name}' },
  'workbenchMarket.uninstalling': { en: 'Removing…', zh: '正在卸载…' },
  'workbenchMarket.uninstallTitle': { en: 'Remove this task app?', zh: '卸载此任务应用？' },
  'workbenchMarket.uninstallDescription': {
    en: '“{name}” and what it has stored will be deleted. Tasks that used it stay.',
    zh: '“{name}”及其保存的数据将被删除，使用过它的任务会保留。',
  },
  'workbenchMarket.lifecycleUnavailable': {
    en: 'This cannot be removed here',
    zh: '无法在此处卸载',
  },
  'workbenchMarket.failure.busy': {
    en: 'This task app is just being changed. Try again in a moment.',
    zh: '该任务应用正在变更，请稍后重试。',
  },
  'workbenchMarket.failure.download': {
    en: 'The download has failed. Check your connection and try again.',
    zh: '下载失败，请检查网络连接后重试。',
  },
  'workbenchMarket.failure.package': {
    en: 'The package is damaged or is not the task app that was offered. Nothing has been changed.',
    zh: '安装包已损坏，或与所提供的任务应用不符。未作任何更改。',
  },
  'workbenchMarket.failure.file': {
    en: 'This task app could not be installed. Nothing has been changed.',
    zh: '无法安装该任务应用。未作任何更改。',
  },
  'workbenchMarket.failure.changed': {
    en: 'The offer has changed in the meantime. Look at it again and retry.',
    zh: '市场中的内容已更新，请重新查看后再试。',
  },
  'workbenchMarket.failure.unverified': {
    en: 'The market does not offer this task app to your account.',
    zh: '市场未向您的账号提供此任务应用。',
  },
  'workbenchMarket.failure.builtin': {
    en: 'This task app comes with the application and cannot be removed.',
    zh: '该任务应用由应用自带，无法卸载。',
  },
  'workbenchMarket.failure.gone': {
    en: 'This task app is no longer installed.',
    zh: '该任务应用已不再安装。',
  },
  'workbenchMarket.failure.install': {
    en: 'The task app could not be installed. The previous version, if there was one, still works.',
    zh: '无法安装该任务应用。如有旧版本，仍可继续使用。',
  },

  'workbenchView.title': { en: 'Task app', zh: '任务应用' },
  'workbenchView.unavailable': {
    en: 'The task app cannot show this page. It may have been removed or switched off.',
    zh: '任务应用无法显示此页面，可能已被卸载或停用。',
  },
  'home.workbench': { en: 'Task app', zh: '任务应用' },
  'home.noWorkbench': { en: 'No task app', zh: '不使用任务应用' },
  'home.moreWorkbenches': { en: 'More task apps', zh: '更多任务应用' },
} satisfies Texts;
