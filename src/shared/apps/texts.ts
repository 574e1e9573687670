import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'apps.title': { en: 'Apps', zh: '应用' },
  'apps.text': {
    en: 'An app gives the agent tools for one kind of work and shows you what they produce. You both work on the same data.',
    zh: '应用为助手提供某类工作的工具，并向您展示结果。您和助手使用同一份数据。',
  },
  'apps.tabs': { en: 'Where the apps come from', zh: '应用来源' },
  'apps.marketTab': { en: 'Market', zh: '应用市场' },
  'apps.installedTab': { en: 'Installed', zh: '已安装' },
  'apps.installedCount': {
    en: { one: '{count} app', other: '{count} apps' },
    zh: '{count} 个应用',
  },
  'apps.search': { en: 'Search apps', zh: '搜索应用' },
  'apps.noMatch': { en: 'No matching apps', zh: '没有匹配的应用' },
  'apps.market.empty': { en: 'No apps here yet', zh: '这里还没有应用' },
  'apps.none': { en: 'No apps yet', zh: '还没有应用' },
  'apps.none.text': {
    en: 'Install one from the market, or from a file that somebody gave you.',
    zh: '从市场安装，或使用他人提供的文件安装。',
  },
  'apps.none.action': { en: 'Look in the market', zh: '浏览应用市场' },
  'apps.loading': { en: 'Loading the apps', zh: '正在加载应用' },
  'apps.unavailable': { en: 'Apps are not available here', zh: '应用功能当前不可用' },
  'apps.unavailable.text': {
    en: 'They are switched off for your account, or this computer cannot run them safely. That needs Linux with the package “bubblewrap”.',
    zh: '您的账号未开放此功能，或此电脑无法安全运行应用。该功能需要安装了“bubblewrap”软件包的 Linux 系统。',
  },

  'apps.detail.whatsNew': { en: 'What’s new in {version}', zh: '{version} 版的新内容' },
  'apps.detail.size': { en: '{size} to download', zh: '下载大小 {size}' },
  'apps.detail.more': { en: 'More for {name}', zh: '{name} 的更多操作' },
  'apps.detail.gone': { en: 'This app is no longer offered.', zh: '该应用已下架。' },

  'apps.open': { en: 'Open', zh: '打开' },
  'apps.openNamed': { en: 'Open {name}', zh: '打开 {name}' },
  'apps.openBeside': { en: 'Open beside the last task', zh: '在最近的任务旁打开' },
  'apps.use': { en: 'Use in a new task', zh: '在新任务中使用' },
  'apps.use.message': { en: 'With the app “{name}”: ', zh: '使用应用“{name}”：' },
  'apps.use.title': { en: 'How to use it', zh: '使用方法' },
  'apps.use.text': {
    en: 'Ask the agent in any task, or open the app to see its page.',
    zh: '在任意任务中向助手提出要求，或打开应用查看其页面。',
  },
  'apps.access': { en: 'What it may do', zh: '它可以做什么' },
  'apps.access.confined': {
    en: 'It runs closed off from the rest of this computer and cannot do anything else.',
    zh: '它与此电脑的其他部分隔离运行，无法执行其他操作。',
  },
  'apps.access.view': {
    en: 'Show a page beside your conversations',
    zh: '在对话旁显示自己的页面',
  },
  'apps.access.tools': {
    en: 'Give the agent tools. The agent asks you before it changes anything with them.',
    zh: '为助手提供工具。助手用它们进行更改前会先征求您的同意。',
  },
  'apps.access.agent': {
    en: 'Bring an agent of its own, which uses your models',
    zh: '自带一个助手，使用您的模型',
  },
  'apps.access.skills': {
    en: 'Give your agent instructions, which it follows when they fit',
    zh: '为您的助手提供说明，助手会在合适时遵循',
  },
  'apps.access.work': {
    en: 'Give the agent work. The agent asks you before anything that needs your approval, even with full access.',
    zh: '给助手安排工作。即使已允许完全访问，需要批准的操作仍会先征求您的同意。',
  },
  'apps.access.files': {
    en: 'Open and change files that you choose: {names}',
    zh: '打开并更改您选择的文件：{names}',
  },
  'apps.access.network': {
    en: 'Exchange data with these websites: {names}',
    zh: '与以下网站交换数据：{names}',
  },
  'apps.access.hooks': {
    en: 'Follow the work of its own agent and step in',
    zh: '跟踪并介入它自带助手的工作',
  },
  'apps.access.tasks': {
    en: 'Read your tasks and write in them',
    zh: '读取您的任务并在其中写入内容',
  },
  'apps.access.schedules': {
    en: 'Create, change and delete scheduled tasks',
    zh: '创建、更改和删除定时任务',
  },
  'apps.access.connectors': {
    en: 'Connect its own agent with servers and programs, after asking you about each',
    zh: '在逐一征得您同意后，将其自带助手连接到服务器和程序',
  },
  'apps.access.apps': { en: 'Install and remove other apps', zh: '安装和卸载其他应用' },
  'apps.access.chat': {
    en: 'Write messages in your conversations and send them',
    zh: '在您的对话中撰写并发送消息',
  },
  'apps.access.other': {
    en: 'Use more of this program: {names}',
    zh: '使用本程序的其他功能：{names}',
  },
  'apps.access.new': { en: 'New in this version', zh: '此版本新增' },

  'apps.install.title': { en: 'Install “{name}”?', zh: '安装“{name}”？' },
  'apps.update.title': { en: '“{name}” asks for more', zh: '“{name}”需要更多权限' },
  'apps.schedules.title': {
    en: 'Let “{name}” work on a schedule?',
    zh: '允许“{name}”按计划工作吗？',
  },
  'apps.schedules.text': {
    en: 'Its agent will do “{task}” by itself, also while you are away. You can pause or delete this under “Scheduled tasks”.',
    zh: '其助手将自动执行“{task}”，即使您不在电脑前。您可以在“定时任务”中暂停或删除它。',
  },
  'apps.schedules.allow': { en: 'Allow', zh: '允许' },
  'apps.skills.title': {
    en: 'Let “{name}” instruct your agent?',
    zh: '允许“{name}”指导您的助手吗？',
  },
  'apps.skills.text': {
    en: 'Your agent can then follow these instructions in all your tasks, as long as the app is installed:',
    zh: '只要安装了该应用，您的助手就可以在您的所有任务中遵循以下说明：',
  },
  'apps.activities.title': {
    en: 'Let “{name}” give your agent this task?',
    zh: '允许“{name}”将此任务交给您的助手吗？',
  },
  'apps.activities.text': {
    en: 'The app can read what your agent answers.',
    zh: '该应用可以读取您的助手的回答。',
  },
  'apps.install.unofficial': {
    en: 'Nobody has confirmed who made this app. Install it only if your agent has made it for you, or if you trust whoever gave it to you.',
    zh: '该应用的来源未经验证。请仅在它由您的助手为您制作，或您信任提供者时安装。',
  },
  'apps.install.replacesOfficial': {
    en: 'The installed version is verified, but nobody has confirmed who made this one. Somebody else may have changed it.',
    zh: '已安装的版本经过验证，但此文件的来源未经验证，可能已被他人修改。',
  },
  'apps.install.anyway': { en: 'Install anyway', zh: '仍然安装' },
  'apps.install.revoked': {
    en: 'The signature of this app was withdrawn. It may have been changed by somebody else: better not install it.',
    zh: '该应用的签名已被撤销，内容可能遭到篡改，建议不要安装。',
  },
  'apps.install.replaces': {
    en: 'This replaces “{name}”, version {version}, and can read what you have stored there.',
    zh: '这会替换“{name}”{version} 版，并可读取您在其中保存的内容。',
  },
  'apps.install.hasNamesake': {
    en: 'You have another app with this name. This one does not replace it.',
    zh: '您已有一个同名应用。此应用不会替换它。',
  },
  'apps.install.findsData': {
    en: 'You have removed an app with the same id and kept what you had stored there. This app can read it.',
    zh: '您卸载过一个 ID 相同的应用，并保留了其中的内容。该应用可以读取这些内容。',
  },
  'apps.connectors.title': {
    en: 'Let “{name}” connect its agent?',
    zh: '允许“{name}”连接其助手吗？',
  },
  'apps.connectors.server': {
    en: 'Its agent will exchange data with this server. This can include what you write to it.',
    zh: '其助手将与以下服务器交换数据，其中可能包括您写给它的内容。',
  },
  'apps.connectors.program': {
    en: 'Its agent will use this program, which can do everything on this computer that you can do.',
    zh: '其助手将使用以下程序。该程序在此电脑上拥有与您相同的权限。',
  },
  'apps.manage.install': {
    en: '“{caller}” asks for this. The new app may:',
    zh: '“{caller}”请求安装此应用。它可以：',
  },
  'apps.manage.install.action': { en: 'Install', zh: '安装' },
  'apps.manage.remove': {
    en: '“{caller}” asks for this. What you have stored in the app stays.',
    zh: '“{caller}”请求卸载此应用。您在应用中保存的内容会保留。',
  },
  'apps.bundle.title': { en: 'Which apps do you want to install?', zh: '要安装哪些应用？' },
  'apps.bundle.text': {
    en: 'You have opened several apps. Below each one is what it may do.',
    zh: '您打开了多个应用，每个应用下方列出了它的权限。',
  },
  'apps.bundle.action': {
    en: { one: 'Install {count} app', other: 'Install {count} apps' },
    zh: '安装 {count} 个应用',
  },
  'apps.bundle.done': {
    en: { one: '{count} app is installed', other: '{count} apps are installed' },
    zh: '已安装 {count} 个应用',
  },
  'apps.bundle.refresh': { en: 'Check again', zh: '重新检查' },
  'apps.bundle.installed': { en: 'Installed', zh: '已安装' },
  'apps.bundle.incompatible': {
    en: 'Does not fit this version of the program. Update the program first.',
    zh: '与当前程序版本不兼容，请先更新程序。',
  },
  'apps.bundle.protected': {
    en: 'Is part of the program and cannot be changed.',
    zh: '属于本程序的一部分，无法更改。',
  },
  'apps.bundle.changed': {
    en: 'Has changed in the meantime. Check again before you install it.',
    zh: '信息已发生变化，请重新检查后再安装。',
  },
  'apps.bundle.invalid': {
    en: 'Is not an app, or is damaged. Ask for a new copy.',
    zh: '不是应用或已损坏，请重新获取。',
  },
  'apps.bundle.failed': {
    en: 'Could not be read or installed. Check again, or open it alone.',
    zh: '无法读取或安装，请重新检查，或单独打开。',
  },
  'apps.install.file': { en: 'Install from a file…', zh: '从文件安装…' },
  'apps.packageFiles': { en: 'Apps', zh: '应用' },
  'apps.drop': { en: 'Drop the app to install it', zh: '松开即可安装应用' },

  'apps.publisher': { en: 'By {name}', zh: '{name} 提供' },
  'apps.claimedPublisher': { en: 'Says it is by {name}', zh: '自称由 {name} 提供' },
  'apps.offeredBy': { en: 'Offered by the app “{name}”', zh: '由应用“{name}”提供' },
  'apps.debug': { en: 'Debug', zh: '调试' },
  'apps.remove': { en: 'Remove…', zh: '卸载…' },
  'apps.remove.title': { en: 'Remove “{name}”?', zh: '卸载“{name}”？' },
  'apps.remove.action': { en: 'Remove', zh: '卸载' },
  'apps.remove.data': { en: 'What you have stored in it', zh: '您在其中保存的内容' },
  'apps.remove.data.keep': { en: 'Keep it', zh: '保留' },
  'apps.remove.data.keep.text': {
    en: 'It is there again if you install the app again.',
    zh: '重新安装后仍可使用。',
  },
  'apps.remove.data.delete': { en: 'Delete it', zh: '删除' },
  'apps.remove.data.delete.text': { en: 'This cannot be undone.', zh: '此操作无法撤销。' },

  'apps.sort': { en: 'Order', zh: '排序' },
  'apps.sort.own': { en: 'My order', zh: '自定义顺序' },
  'apps.sort.name': { en: 'By name', zh: '按名称' },
  'apps.sort.recent-added': { en: 'Newest first', zh: '最近安装' },
  'apps.sort.recent-used': { en: 'Last used first', zh: '最近使用' },
  'apps.moveUp': { en: 'Move up', zh: '上移' },
  'apps.moveDown': { en: 'Move down', zh: '下移' },
  'apps.category': { en: 'Category', zh: '分类' },
  'apps.category.none': { en: 'No category', zh: '未分类' },
  'apps.category.new': { en: 'New category…', zh: '新建分类…' },
  'apps.category.name': { en: 'Name', zh: '名称' },
  'apps.category.create': { en: 'Create', zh: '创建' },
  'apps.category.delete': { en: 'Delete the category “{name}”', zh: '删除分类“{name}”' },

  'apps.preparing': { en: 'Getting ready', zh: '正在准备' },
  'apps.openFailed': {
    en: 'This app did not start. Switch it off and on, or install it again.',
    zh: '应用未能启动。请关闭后重新启用，或重新安装。',
  },
  'apps.noView': { en: 'Only the agent uses this app', zh: '该应用仅供助手使用' },
  'apps.disabledHint': {
    en: 'This app is off. Neither you nor the agent can use it.',
    zh: '此应用已停用，您和助手都无法使用。',
  },
  'apps.enableSuccess': { en: '“{name}” is on', zh: '已启用“{name}”' },
  'apps.disableSuccess': { en: '“{name}” is off', zh: '已停用“{name}”' },
  'workbenchMarket.installSuccess': { en: '“{name}” is installed', zh: '已安装“{name}”' },
  'workbenchMarket.updateSuccess': { en: '“{name}” is up to date', zh: '“{name}”已更新' },
  'workbenchMarket.uninstallSuccess': { en: '“{name}” is removed', zh: '已卸载“{name}”' },
  'apps.postInstallWarning': {
    en: '“{name}” is installed, but it has not started yet. If it does not appear soon, restart the program.',
    zh: '已安装“{name}”，但它尚未启动。如稍后仍未出现，请重启本程序。',
  },
  'apps.damaged': {
    en: 'Files of “{name}” are missing, so it does not work. Remove it.',
    zh: '“{name}”的文件缺失，无法使用，请将其卸载。',
  },
  'apps.damaged.repair': {
    en: 'Files of “{name}” are missing, so it does not work. Install it again to repair it, or remove it.',
    zh: '“{name}”的文件缺失，无法使用。请重新安装以修复，或将其卸载。',
  },

  'apps.originVerification.official': { en: 'Verified', zh: '已验证' },
  'apps.originVerification.unofficial': { en: 'Not verified', zh: '未验证' },
  'apps.originVerification.revokedWarning': {
    en: 'The signature of “{name}” was withdrawn. Remove the app unless you know why.',
    zh: '“{name}”的签名已被撤销。除非了解原因，否则请卸载该应用。',
  },

  'apps.noRelease': { en: 'There is no version to install yet.', zh: '暂无可安装的版本。' },
  'apps.noReleaseShort': { en: 'Not yet available', zh: '暂未发布' },
  'apps.installUnavailable': {
    en: 'This app cannot be installed at the moment.',
    zh: '该应用目前无法安装。',
  },
  'apps.installUnavailableShort': { en: 'Not available', zh: '无法安装' },
  'apps.incompatible.version': {
    en: 'This app needs a newer version of this program. Update the program first.',
    zh: '该应用需要更新版本的本程序，请先更新程序。',
  },
  'apps.incompatible.versionShort': { en: 'Needs an update', zh: '需更新程序' },
  'apps.incompatible.platform': {
    en: 'This app does not run on your operating system.',
    zh: '该应用不支持您的操作系统。',
  },
  'apps.incompatible.platformShort': { en: 'Other systems only', zh: '不支持此系统' },

  'apps.changedError': {
    en: 'The app has changed in the meantime. Look at it again, then retry.',
    zh: '应用信息已发生变化，请重新查看后再试。',
  },
  'apps.unverifiedError': {
    en: 'The market does not know the installed version, so it offers no update for it. To switch to the market’s version, remove the app and install it again. You can keep its data.',
    zh: '市场无法识别已安装的版本，因此不提供更新。如需改用市场版本，请卸载后重新安装，数据可以保留。',
  },
  'apps.incompatibleError': {
    en: 'This app does not fit this version of the program. Update the program and try again.',
    zh: '该应用与当前程序版本不兼容，请更新程序后重试。',
  },
  'apps.downloadTimeout': {
    en: 'The download took too long. Check your connection and try again.',
    zh: '下载超时，请检查网络连接后重试。',
  },
  'apps.genericError': {
    en: 'That did not work. Try again, or restart the program.',
    zh: '操作失败，请重试或重启本程序。',
  },
  'apps.marketError': {
    en: 'The market cannot be reached. Check your connection and try again.',
    zh: '无法连接应用市场，请检查网络连接后重试。',
  },
  'apps.marketDisabled': {
    en: 'The market is closed at the moment. Your installed apps keep working.',
    zh: '应用市场暂时关闭，已安装的应用不受影响。',
  },
  'apps.busyError': {
    en: 'This app is being changed already. Wait until that has finished.',
    zh: '该应用正在处理中，请稍候。',
  },
  'apps.protectedError': {
    en: 'This app is part of the program and cannot be changed.',
    zh: '该应用是本程序的一部分，无法更改。',
  },
  'apps.cancelledError': { en: 'The installation was cancelled.', zh: '已取消安装。' },
  'apps.notReadyError': {
    en: 'Your apps are not ready yet. Wait a moment and try again.',
    zh: '应用尚未就绪，请稍后重试。',
  },
  'apps.upToDate': { en: 'There is no newer version.', zh: '已是最新版本。' },

  'apps.localInstall.errors.path': {
    en: 'This file cannot be read from here. Use “Install from a file…” instead.',
    zh: '无法从此处读取该文件，请改用“从文件安装…”。',
  },
  'apps.localInstall.errors.invalid': {
    en: 'This file is not an app, or it is damaged. Ask for a new copy.',
    zh: '该文件不是应用或已损坏，请重新获取。',
  },
  'apps.localInstall.errors.expired': {
    en: 'You have waited too long. Choose the file again.',
    zh: '等待时间过长，请重新选择文件。',
  },
  'apps.localInstall.errors.notFound': {
    en: 'This app is not installed any more.',
    zh: '该应用已不在安装列表中。',
  },
  'apps.localInstall.errors.conflict': {
    en: 'This app is installed already.',
    zh: '该应用已安装。',
  },
  'apps.localInstall.errors.generic': {
    en: 'The app could not be installed. Try again, or restart the program.',
    zh: '无法安装应用，请重试或重启本程序。',
  },
  'apps.localInstall.errors.dropType': {
    en: '“{name}” is not an app. Apps end in .nkapp.',
    zh: '“{name}”不是应用，应用文件的扩展名为 .nkapp。',
  },
  'apps.localInstall.errors.dropEmpty': { en: '“{name}” is empty.', zh: '“{name}”是空文件。' },
  'apps.localInstall.errors.dropMultiple': {
    en: 'Drop one app at a time.',
    zh: '每次只能拖入一个应用。',
  },
} satisfies Texts;

/** Application code gets these when it manages the conversations with its agent. */
export const mainTexts = {
  'nkappAgent.sessions.cleanupIdleReason': {
    en: 'Not used for {days} days',
    zh: '已有 {days} 天未使用',
  },
  'nkappAgent.sessions.searchQueryInvalid': {
    en: 'Enter what to search for, in at most 2048 characters.',
    zh: '请输入搜索内容，最多 2048 个字符。',
  },
  'nkappAgent.sessions.searchModeInvalid': {
    en: 'Search by keyword or by meaning.',
    zh: '请选择按关键词或按语义搜索。',
  },
  'nkappAgent.sessions.excludedOverLimit': {
    en: 'At most 1000 conversations can be left out.',
    zh: '最多可排除 1000 个对话。',
  },
  'nkappAgent.sessions.cursorMismatch': {
    en: 'This list has changed. Start again from its beginning.',
    zh: '列表已更改，请从头开始。',
  },
  'nkappAgent.sessions.cancelled': {
    en: 'The request was cancelled.',
    zh: '请求已取消。',
  },
} satisfies Texts;
