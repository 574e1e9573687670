import type { Texts } from '#shared/locale/texts.ts';

/** What pages show of moving the data that all accounts of the computer once shared. */
export const pageTexts = {
  'selectiveMigration.title': { en: 'Tasks from an earlier version', zh: '旧版本中的任务' },
  'selectiveMigration.text': {
    en: 'You have used an earlier version of this application on this computer. Copy your work from it into your account, and go on where you stopped.',
    zh: '您在这台电脑上使用过本应用的旧版本。将其中的工作内容复制到您的账号，即可从上次停下的地方继续。',
  },
  'selectiveMigration.copied': {
    en: 'You get your tasks and their files, scheduled tasks, skills, memory and settings.',
    zh: '复制内容包括任务及其文件、定时任务、技能、记忆和设置。',
  },
  'selectiveMigration.kept': {
    en: 'The earlier data stays as it is. Nothing is deleted or changed there.',
    zh: '旧数据保持原样，不会被删除或更改。',
  },
  'selectiveMigration.waits': {
    en: 'It takes a few minutes. Tasks cannot run meanwhile.',
    zh: '需要几分钟时间，期间无法执行任务。',
  },
  'selectiveMigration.open': { en: 'Copy to my account', zh: '复制到我的账号' },
  'selectiveMigration.again': { en: 'Try again', zh: '重试' },
  'selectiveMigration.source': {
    en: 'an earlier version of this application',
    zh: '本应用的旧版本',
  },

  'selectiveMigration.account.title': {
    en: 'Which account gets your earlier tasks?',
    zh: '将之前的任务放入哪个账号？',
  },
  'selectiveMigration.account.text': {
    en: 'You have several accounts. Everything goes to the one that you choose, unless you divide it.',
    zh: '您有多个账号。除非您分别指定，否则所有内容都会放入所选账号。',
  },
  'selectiveMigration.account.personal': { en: 'Personal account', zh: '个人账号' },
  'selectiveMigration.account.organization': { en: 'Organisation account', zh: '组织账号' },
  'selectiveMigration.account.current': { en: 'You are signed in to it now', zh: '当前登录的账号' },
  'selectiveMigration.account.divide': { en: 'Divide the tasks', zh: '分别指定任务' },
  'selectiveMigration.next': { en: 'Continue', zh: '继续' },

  'selectiveMigration.assign.title': {
    en: 'Divide the tasks among your accounts',
    zh: '将任务分配到您的账号',
  },
  'selectiveMigration.assign.text': {
    en: 'Select tasks, and then the account that gets them.',
    zh: '请先选择任务，再选择接收的账号。',
  },
  'selectiveMigration.assign.shares': { en: 'What each account gets', zh: '各账号将获得的内容' },
  'selectiveMigration.assign.more': {
    en: '{names} and {count} more',
    zh: '{names} 等，另有 {count} 个',
  },
  'selectiveMigration.assign.category': { en: 'Kind', zh: '类型' },
  'selectiveMigration.assign.chats': { en: 'Tasks', zh: '任务' },
  'selectiveMigration.assign.tasks': { en: 'Scheduled tasks', zh: '定时任务' },
  'selectiveMigration.assign.extensions': { en: 'More', zh: '更多' },
  'selectiveMigration.assign.search': { en: 'Search', zh: '搜索' },
  'selectiveMigration.assign.project': { en: 'Project', zh: '项目' },
  'selectiveMigration.assign.allProjects': { en: 'All projects', zh: '所有项目' },
  'selectiveMigration.assign.time': { en: 'Last used', zh: '最后使用' },
  'selectiveMigration.assign.anyTime': { en: 'At any time', zh: '不限时间' },
  'selectiveMigration.assign.month': { en: 'In the last month', zh: '最近一个月' },
  'selectiveMigration.assign.older': { en: 'More than a month ago', zh: '一个月以前' },
  'selectiveMigration.assign.all': { en: 'Select all on this page', zh: '选择本页全部' },
  'selectiveMigration.assign.none': { en: 'Nothing found', zh: '未找到内容' },
  'selectiveMigration.assign.noneText': {
    en: 'Try other words, or another project or time.',
    zh: '请尝试其他关键词、项目或时间。',
  },
  'selectiveMigration.assign.untitled': { en: 'Untitled', zh: '未命名' },
  'selectiveMigration.assign.open': { en: 'No account yet', zh: '尚未指定账号' },
  'selectiveMigration.assign.selected': {
    en: { one: '{count} selected', other: '{count} selected' },
    zh: '已选择 {count} 个',
  },
  'selectiveMigration.assign.to': { en: 'Give to', zh: '分配给' },
  'selectiveMigration.assign.choose': { en: 'Choose an account', zh: '选择账号' },
  'selectiveMigration.assign.page': {
    en: '{from} to {to} of {total}',
    zh: '第 {from} 至 {to} 个，共 {total} 个',
  },
  'selectiveMigration.assign.previous': { en: 'Previous page', zh: '上一页' },
  'selectiveMigration.assign.next': { en: 'Next page', zh: '下一页' },
  'selectiveMigration.groupHeader': {
    en: {
      one: '{label}: {count} without an account',
      other: '{label}: {count} without an account',
    },
    zh: '{label}：{count} 个尚未指定账号',
  },
  'selectiveMigration.groupHeaderWithExtensions': {
    en: {
      one: '{label}: {count} without an account. {extensionLabel}: {extensions}',
      other: '{label}: {count} without an account. {extensionLabel}: {extensions}',
    },
    zh: '{label}：{count} 个尚未指定账号，{extensionLabel}：{extensions}',
  },

  'selectiveMigration.historyDistribution': {
    en: 'Tasks: {chats} · Scheduled tasks: {tasks}',
    zh: '任务：{chats} · 定时任务：{tasks}',
  },
  'selectiveMigration.historyDistributionWithExtensions': {
    en: 'Tasks: {chats} · Scheduled tasks: {tasks} · More: {extensions}',
    zh: '任务：{chats} · 定时任务：{tasks} · 其他：{extensions}',
  },
  'selectiveMigration.historyDistributionWithLabeledExtensions': {
    en: 'Tasks: {chats} · Scheduled tasks: {tasks} · {label}: {extensions}',
    zh: '任务：{chats} · 定时任务：{tasks} · {label}：{extensions}',
  },

  'selectiveMigration.review.title': { en: 'This will be copied', zh: '将复制以下内容' },
  'selectiveMigration.review.checking': { en: 'Checking the earlier data', zh: '正在检查旧数据' },
  'selectiveMigration.review.start': { en: 'Copy', zh: '开始复制' },
  'selectiveMigration.review.hidden': {
    en: {
      one: '{count} archived or deleted task comes along',
      other: '{count} archived or deleted tasks come along',
    },
    zh: '另含 {count} 个已归档或已删除的任务',
  },
  'selectiveMigration.review.memory': {
    en: 'Each of these accounts gets a copy of the memory.',
    zh: '以上每个账号都会获得一份记忆副本。',
  },
  'selectiveMigration.review.settings': {
    en: 'Skills, connectors, chat apps and settings go to “{name}”, where you are signed in now.',
    zh: '技能、连接器、聊天应用和设置会放入您当前登录的“{name}”。',
  },
  'selectiveMigration.reviewDistribution': {
    en: 'Tasks: {chats} · Scheduled tasks: {tasks}',
    zh: '任务：{chats} · 定时任务：{tasks}',
  },
  'selectiveMigration.reviewTaskCount': {
    en: { one: '{count} task', other: '{count} tasks' },
    zh: '{count} 个任务',
  },
  'selectiveMigration.reviewDistributionWithExtensions': {
    en: 'Tasks: {chats} · Scheduled tasks: {tasks} · {label}: {extensions}',
    zh: '任务：{chats} · 定时任务：{tasks} · {label}：{extensions}',
  },
  'selectiveMigration.reviewTaskCountWithExtensions': {
    en: {
      one: '{count} task · {label}: {extensions}',
      other: '{count} tasks · {label}: {extensions}',
    },
    zh: '{count} 个任务 · {label}：{extensions}',
  },

  'selectiveMigration.running': { en: 'Copying your earlier tasks', zh: '正在复制之前的任务' },
  'selectiveMigration.running.text': {
    en: 'You can close this page. Messages that you send now wait until the copy is complete.',
    zh: '您可以关闭此页面。此时发送的消息会在复制完成后再处理。',
  },
  'selectiveMigration.running.progress': { en: '{done} of {total}', zh: '{done} / {total}' },
  'selectiveMigration.running.preparing': { en: 'Reading the earlier data', zh: '正在读取旧数据' },
  'selectiveMigration.running.cancel': {
    en: 'If you cancel, what has been copied so far is removed again.',
    zh: '如果取消，已复制的内容会被移除。',
  },

  'selectiveMigration.done': { en: 'Your earlier tasks are here', zh: '之前的任务已复制到这里' },
  'selectiveMigration.done.text': {
    en: 'Find them in the sidebar of the account that you chose.',
    zh: '您可以在所选账号的侧边栏中找到它们。',
  },
  'selectiveMigration.done.review': {
    en: 'Plugins came in switched off if it was not known which ones you use. Connectors and chat channels may ask you to sign in again.',
    zh: '如果无法确定您使用哪些插件，插件会处于关闭状态。连接器和聊天渠道可能需要您重新登录。',
  },
  'selectiveMigration.cancelled': {
    en: 'You have cancelled the copy. Nothing was added.',
    zh: '您已取消复制，未添加任何内容。',
  },
  'selectiveMigration.openTask': { en: 'Open the task', zh: '打开任务' },

  'selectiveMigration.failure.unknown': {
    en: 'Something went wrong, and nothing was added. Your earlier data is unchanged. Try again.',
    zh: '出现问题，未添加任何内容，旧数据保持不变。请重试。',
  },
  'selectiveMigration.failure.DISK_FULL': {
    en: 'The disk is full, so nothing was added. Free some space and try again.',
    zh: '磁盘已满，未添加任何内容。请释放空间后重试。',
  },
  'selectiveMigration.failure.PERMISSION_DENIED': {
    en: 'The earlier data may not be read, so nothing was added. Check who may open its folder, and try again.',
    zh: '没有读取旧数据的权限，未添加任何内容。请检查其文件夹的访问权限后重试。',
  },
  'selectiveMigration.failure.SOURCE_BUSY': {
    en: 'Another program is using the earlier data. Close it and try again.',
    zh: '另一程序正在使用旧数据。请关闭该程序后重试。',
  },
  'selectiveMigration.failure.DATABASE_DAMAGED': {
    en: 'The earlier data is damaged and cannot be read, so nothing was added. Send feedback, so that we can help.',
    zh: '旧数据已损坏，无法读取，未添加任何内容。请提交反馈，以便我们提供帮助。',
  },
  'selectiveMigration.failure.SELECTIVE_ACCOUNTS_UNAVAILABLE': {
    en: 'Your accounts cannot be checked at the moment. Check your connection and try again.',
    zh: '暂时无法确认您的账号。请检查网络连接后重试。',
  },
  'selectiveMigration.failure.SELECTIVE_TASKS_RUNNING': {
    en: 'A task is still working. Wait until it is done or stop it, and try again.',
    zh: '还有任务正在执行。请等待其完成或将其停止，然后重试。',
  },
  'selectiveMigration.failure.SELECTIVE_TARGETS_CHANGED': {
    en: 'Your accounts have changed meanwhile. Nothing was added. Try again.',
    zh: '您的账号在此期间发生了变化，未添加任何内容。请重试。',
  },
  'selectiveMigration.failure.SELECTIVE_ASSIGNMENT_INCOMPLETE': {
    en: 'Choose an account first.',
    zh: '请先选择账号。',
  },
  'selectiveMigration.failure.SELECTIVE_ATTEMPT_IN_PROGRESS': {
    en: 'The last attempt is still being cleaned up. Try again in a moment.',
    zh: '仍在清理上一次的复制，请稍后重试。',
  },
} satisfies Texts;
