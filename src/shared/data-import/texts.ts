import type { Texts } from '#shared/locale/texts.ts';

/** What the page of the data import shows. Each code of an issue and of a failure has its text here. */
export const pageTexts = {
  'dataImport.title': { en: 'Data import', zh: '数据导入' },
  'dataImport.keywords': {
    en: 'migrate move switch bring along other program',
    zh: '迁移 搬家 转移 其他程序',
  },
  'dataImport.text': {
    en: 'Bring along what you have in {name}. It is copied: nothing changes there.',
    zh: '将您在 {name} 中的内容带过来。导入只是复制，原程序中的内容不会改变。',
  },
  'dataImport.target': {
    en: 'It goes to your account at {name}.',
    zh: '内容将导入您在 {name} 的账号。',
  },
  'dataImport.offer': {
    en: 'Your earlier work can come along from {name}',
    zh: '您在 {name} 中的工作可以带过来',
  },
  'dataImport.offer.text': {
    en: 'Tasks, schedules, skills and memory are copied. You choose what.',
    zh: '可以复制任务、定时任务、技能和记忆，由您选择。',
  },
  'dataImport.offer.open': { en: 'Choose what to import', zh: '选择要导入的内容' },
  'dataImport.offer.close': { en: 'Do not show this again', zh: '不再显示' },
  'dataImport.ended.text': {
    en: 'See what came and what is left.',
    zh: '查看已导入和尚未导入的内容。',
  },
  'dataImport.ended.open': { en: 'Show the result', zh: '查看结果' },

  'dataImport.account': { en: 'Another account of yours', zh: '您的其他账号' },
  'dataImport.account.text': {
    en: 'Sign in with it once, and what it has on this computer can come along.',
    zh: '登录一次该账号，即可将其在这台电脑上的内容带过来。',
  },
  'dataImport.account.waiting': {
    en: 'Sign in on the page that has opened.',
    zh: '请在打开的页面中登录。',
  },
  'dataImport.account.signIn': { en: 'Sign in with another account', zh: '登录其他账号' },
  'dataImport.account.intro': {
    en: 'Bring along what {name} has on this computer. It is copied: nothing changes in that account.',
    zh: '将 {name} 在这台电脑上的内容带过来。导入只是复制，该账号中的内容不会改变。',
  },

  'dataImport.source': { en: 'Import from', zh: '导入来源' },
  'dataImport.reading': { en: 'Looking at what is there', zh: '正在查看可导入的内容' },
  'dataImport.nothing': { en: 'Nothing left to import', zh: '没有可导入的新内容' },
  'dataImport.nothing.text': {
    en: 'Everything that can come from {name} is here.',
    zh: '{name} 中可以导入的内容都已在这里。',
  },
  'dataImport.start': { en: 'Import', zh: '导入' },
  'dataImport.noneChosen': {
    en: 'Choose something to import first.',
    zh: '请先选择要导入的内容。',
  },

  'dataImport.tasks': { en: 'Tasks', zh: '任务' },
  'dataImport.tasks.new': {
    en: { one: '{count} new task', other: '{count} new tasks' },
    zh: '{count} 个新任务',
  },
  'dataImport.schedules.new': {
    en: { one: '{count} new scheduled task', other: '{count} new scheduled tasks' },
    zh: '{count} 个新定时任务',
  },
  'dataImport.tasks.here': {
    en: { one: '{count} is here already', other: '{count} are here already' },
    zh: '{count} 个已在这里',
  },
  'dataImport.tasks.which': { en: 'Which tasks', zh: '导入哪些任务' },
  'dataImport.range.all': { en: 'All', zh: '全部' },
  'dataImport.range.year': { en: 'The last year', zh: '最近一年' },
  'dataImport.range.quarter': { en: 'The last 3 months', zh: '最近 3 个月' },
  'dataImport.range.month': { en: 'The last month', zh: '最近一个月' },
  'dataImport.range.week': { en: 'The last 7 days', zh: '最近 7 天' },
  'dataImport.range.projects': { en: 'Choose projects', zh: '选择项目' },
  'dataImport.range.none': { en: 'No tasks', zh: '不导入任务' },
  'dataImport.projects': { en: 'Projects', zh: '项目' },
  'dataImport.projects.none': { en: 'Tasks without a project', zh: '没有项目的任务' },

  'dataImport.kind.skill': { en: 'Skills', zh: '技能' },
  'dataImport.kind.plugin': { en: 'Plugins', zh: '插件' },
  'dataImport.kind.connector': { en: 'Connectors', zh: '连接器' },
  'dataImport.kind.switchedOff': {
    en: 'They come in switched off. Switch on what you know.',
    zh: '导入后默认关闭，请只开启您了解的项目。',
  },
  'dataImport.state.exists': { en: 'There is one of this name here', zh: '这里已有同名项目' },
  'dataImport.state.unusable': { en: 'Does not work here', zh: '无法在这里使用' },

  'dataImport.memory': { en: 'Memory', zh: '记忆' },
  'dataImport.memory.text': {
    en: 'What the agent has remembered about you and your work',
    zh: '助手记住的关于您和您工作的内容',
  },
  'dataImport.memory.which': { en: 'Memory of', zh: '选择记忆' },
  'dataImport.memory.none': { en: 'Do not import', zh: '不导入' },
  'dataImport.memory.add': { en: 'Add to what is remembered here', zh: '添加到这里已有的记忆' },
  'dataImport.memory.replace': { en: 'Replace what is remembered here', zh: '替换这里已有的记忆' },
  'dataImport.memory.confirm': {
    en: 'Replace what is remembered here?',
    zh: '替换这里已有的记忆？',
  },
  'dataImport.memory.confirm.text': {
    en: 'These files are overwritten: {files}. To keep a copy, export them first under Settings, Memory.',
    zh: '以下文件将被覆盖：{files}。如需保留副本，请先在“设置 - 记忆”中导出。',
  },
  'dataImport.memory.confirm.action': { en: 'Replace', zh: '替换' },

  'dataImport.running': { en: 'Importing from {name}', zh: '正在从 {name} 导入' },
  'dataImport.running.text': {
    en: 'You can go on working meanwhile.',
    zh: '导入期间您可以继续工作。',
  },
  'dataImport.phase.reading': { en: 'Reading the tasks', zh: '正在读取任务' },
  'dataImport.phase.files': { en: 'Copying files', zh: '正在复制文件' },
  'dataImport.phase.writing': { en: 'Adding the tasks', zh: '正在添加任务' },
  'dataImport.phase.resources': {
    en: 'Adding skills, plugins and connectors',
    zh: '正在添加技能、插件和连接器',
  },
  'dataImport.phase.memory': { en: 'Adding the memory', zh: '正在添加记忆' },
  'dataImport.phase.progress': { en: '{current} of {total}', zh: '{current} / {total}' },
  'dataImport.phase.copied': {
    en: { one: '{count} file, {size}', other: '{count} files, {size}' },
    zh: '{count} 个文件，{size}',
  },
  'dataImport.paused': { en: 'Paused', zh: '已暂停' },
  'dataImport.pause': { en: 'Pause', zh: '暂停' },
  'dataImport.resume': { en: 'Resume', zh: '继续' },
  'dataImport.cancel.text': {
    en: 'What has been added stays, and another import brings the rest.',
    zh: '已添加的内容会保留，再次导入可补齐其余内容。',
  },

  'dataImport.done': { en: 'Imported from {name}', zh: '已从 {name} 导入' },
  'dataImport.done.nothing': { en: 'Nothing new was added.', zh: '没有添加新内容。' },
  'dataImport.done.close': { en: 'Done', zh: '完成' },
  'dataImport.ended': {
    en: 'The import from {name} is not complete',
    zh: '从 {name} 的导入未完成',
  },
  'dataImport.added': { en: 'Added', zh: '已添加' },
  'dataImport.added.chats': {
    en: {
      one: '{count} task. Find it in the sidebar.',
      other: '{count} tasks. Find them in the sidebar.',
    },
    zh: '{count} 个任务，可在侧边栏中找到',
  },
  'dataImport.added.scheduledTasks': {
    en: { one: '{count} scheduled task', other: '{count} scheduled tasks' },
    zh: '{count} 个定时任务',
  },
  'dataImport.added.skill': {
    en: { one: '{count} skill', other: '{count} skills' },
    zh: '{count} 个技能',
  },
  'dataImport.added.plugin': {
    en: { one: '{count} plugin, switched off', other: '{count} plugins, switched off' },
    zh: '{count} 个插件（已关闭）',
  },
  'dataImport.added.connector': {
    en: { one: '{count} connector, switched off', other: '{count} connectors, switched off' },
    zh: '{count} 个连接器（已关闭）',
  },
  'dataImport.added.memoryFile': {
    en: { one: '{count} memory file', other: '{count} memory files' },
    zh: '{count} 个记忆文件',
  },
  'dataImport.issues': { en: 'Please note', zh: '请注意' },
  'dataImport.issues.more': { en: 'and {count} more', zh: '还有 {count} 个' },
  'dataImport.issues.at': { en: 'last used {date}', zh: '最后使用于 {date}' },

  'dataImport.issue.STALE_DATA_ROOT_SKIPPED': {
    en: 'An older copy of the data was left out, because a newer one has taken its place',
    zh: '已跳过较旧的数据副本，因为已有更新的数据取代它',
  },
  'dataImport.issue.UNVERIFIED_DATA_ROOT_SKIPPED': {
    en: 'Another folder with data was left out, because it may belong to another edition',
    zh: '已跳过另一个数据文件夹，因为它可能属于其他版本',
  },
  'dataImport.issue.FALLBACK_DATA_ROOT_SELECTED': {
    en: 'This edition has no data of its own, so that of the standard edition was imported',
    zh: '该版本没有自己的数据，因此导入了标准版的数据',
  },
  'dataImport.issue.SOURCE_ATTRIBUTION_INFERRED': {
    en: 'Nothing in this folder says which edition it belongs to. Check that these are your tasks',
    zh: '该文件夹未标明所属版本，请确认这些是您的任务',
  },
  'dataImport.issue.DATABASE_DAMAGED': {
    en: 'The program’s data is damaged. What could still be read was imported',
    zh: '该程序的数据已损坏，已导入仍可读取的部分',
  },
  'dataImport.issue.TRANSCRIPT_MISSING': {
    en: 'The text of these conversations is missing there. Their tasks were added without it',
    zh: '这些对话的正文在原程序中已缺失，任务已导入但没有正文',
  },
  'dataImport.issue.TRANSCRIPT_UNREADABLE': {
    en: 'The text of these conversations could not be read',
    zh: '无法读取这些对话的正文',
  },
  'dataImport.issue.TRANSCRIPT_LINES_SKIPPED': {
    en: 'Parts of these conversations are damaged there. The rest was imported',
    zh: '这些对话的部分内容在原程序中已损坏，其余内容已导入',
  },
  'dataImport.issue.CONVERSATION_TOO_LARGE': {
    en: 'These conversations are too long to be imported',
    zh: '这些对话过长，无法导入',
  },
  'dataImport.issue.CONVERSATION_EMPTY': {
    en: 'These tasks have no conversation, so they were left out',
    zh: '这些任务没有对话内容，因此未导入',
  },
  'dataImport.issue.CONVERSATION_FAILED': {
    en: 'These tasks could not be added. Import again to try once more',
    zh: '无法添加这些任务，请再次导入重试',
  },
  'dataImport.issue.WORKSPACE_MISSING': {
    en: 'These folders are gone. Their tasks go on in new, empty folders',
    zh: '这些文件夹已不存在，相关任务将在新的空文件夹中继续',
  },
  'dataImport.issue.WORKSPACE_UNREADABLE': {
    en: 'These folders could not be read. Their tasks go on in new, empty folders',
    zh: '无法读取这些文件夹，相关任务将在新的空文件夹中继续',
  },
  'dataImport.issue.WORKSPACE_TOO_LARGE': {
    en: 'These folders are too large to copy. Their tasks go on in the original folders',
    zh: '这些文件夹过大，无法复制，相关任务将在原文件夹中继续',
  },
  'dataImport.issue.WORKSPACE_LEFT_BEHIND': {
    en: 'These folders are too large to copy. Their tasks go on with an empty folder, and the files stay in the other account',
    zh: '这些文件夹过大，无法复制。相关任务将在空文件夹中继续，文件仍保留在原账号中',
  },
  'dataImport.issue.WORKSPACE_FILE_SKIPPED': {
    en: 'These files could not be copied, or are only links',
    zh: '这些文件无法复制，或只是链接',
  },
  'dataImport.issue.ARTIFACT_MISSING': {
    en: 'Results that these tasks name are gone',
    zh: '这些任务提到的成果文件已不存在',
  },
  'dataImport.issue.ARTIFACT_OUTSIDE_WORKSPACE': {
    en: 'Results that lie outside their task’s folder were not linked',
    zh: '位于任务文件夹之外的成果文件未关联',
  },
  'dataImport.issue.SCHEDULE_PROMPT_EMPTY': {
    en: 'These scheduled tasks do not say what to do. They are switched off until you write it',
    zh: '这些定时任务没有执行内容，在您填写之前保持关闭',
  },
  'dataImport.issue.SCHEDULE_NOT_CONVERTED': {
    en: 'The times of these scheduled tasks cannot be kept. Set new ones and switch them on',
    zh: '无法保留这些定时任务的执行时间，请重新设置后开启',
  },
  'dataImport.issue.SCHEDULE_VALIDITY_LOST': {
    en: 'These scheduled tasks had a start or end date, which is not possible here. They are switched off',
    zh: '这些定时任务原有开始或结束日期，这里不支持，因此已关闭',
  },
  'dataImport.issue.SCHEDULE_INVALID': {
    en: 'These scheduled tasks are not valid. Check them before you switch them on',
    zh: '这些定时任务无效，请检查后再开启',
  },
  'dataImport.issue.SCHEDULE_DAMAGED': {
    en: 'These scheduled tasks are damaged there, so they were left out',
    zh: '这些定时任务在原程序中已损坏，因此未导入',
  },
  'dataImport.issue.SCHEDULE_DASHBOARD_MISSING': {
    en: 'The dashboards that these scheduled tasks refresh could not be imported, so the tasks are paused',
    zh: '这些定时任务所刷新的看板无法导入，因此任务已暂停',
  },
  'dataImport.issue.DASHBOARD_FAILED': {
    en: 'These dashboards could not be imported',
    zh: '这些看板无法导入',
  },
  'dataImport.issue.RESOURCE_EXISTS': {
    en: 'There is one of the same name here, which was kept',
    zh: '这里已有同名项目，已保留原有项目',
  },
  'dataImport.issue.RESOURCE_TOO_LARGE': {
    en: 'These are too large to be imported',
    zh: '这些内容过大，无法导入',
  },
  'dataImport.issue.RESOURCE_FAILED': {
    en: 'These could not be added',
    zh: '无法添加这些内容',
  },
  'dataImport.issue.MEMORY_FILE_FAILED': {
    en: 'These memory files could not be changed. The memory may be full: tidy it under Settings, Memory',
    zh: '无法更改这些记忆文件。记忆可能已满，请在“设置 - 记忆”中整理',
  },

  'dataImport.failure.IMPORT_CANCELLED': {
    en: 'You have cancelled it. Another import brings the rest.',
    zh: '您已取消导入，再次导入可补齐其余内容。',
  },
  'dataImport.failure.IMPORT_INTERRUPTED': {
    en: 'It was interrupted because the application was closed or you signed out. What has been added stays: import again to bring the rest.',
    zh: '由于应用被关闭或您已退出登录，导入中断。已添加的内容会保留，请再次导入以补齐其余内容。',
  },
  'dataImport.failure.IMPORT_ALREADY_RUNNING': {
    en: 'Another import is running. Try again when it has ended.',
    zh: '另一个导入正在进行，请在其结束后重试。',
  },
  'dataImport.failure.IMPORT_DISK_FULL': {
    en: 'The disk is full. Free some space, and import again to bring the rest.',
    zh: '磁盘已满。请释放空间后再次导入，以补齐其余内容。',
  },
  'dataImport.failure.WORKSPACE_INSUFFICIENT_SPACE': {
    en: 'There is not enough space on the disk: {required} are needed and {available} are free. Free some space, and import again.',
    zh: '磁盘空间不足：需要 {required}，可用 {available}。请释放空间后再次导入。',
  },
  'dataImport.failure.SOURCE_DATABASE_LOCKED': {
    en: 'The other program is using its data right now. Close it and try again.',
    zh: '另一程序正在使用其数据，请关闭该程序后重试。',
  },
  'dataImport.failure.SOURCE_DATABASE_DAMAGED': {
    en: 'The other program’s data is damaged and cannot be read.',
    zh: '另一程序的数据已损坏，无法读取。',
  },
  'dataImport.failure.SOURCE_DATABASE_INCOMPATIBLE': {
    en: 'This version of the other program cannot be read. Update it, start it once and try again.',
    zh: '无法读取另一程序的该版本。请更新并启动一次后重试。',
  },
  'dataImport.failure.UNSUPPORTED_CAPABILITY': {
    en: 'The other program is not on this computer any more.',
    zh: '另一程序已不在这台电脑上。',
  },
  'dataImport.failure.MEMORY_TARGET_CHANGED': {
    en: 'The memory here has changed meanwhile. Nothing of it was replaced. Import again.',
    zh: '这里的记忆在此期间已更改，未作替换。请再次导入。',
  },
  'dataImport.failure.MEMORY_WORKSPACE_CHANGED': {
    en: 'The memory there has changed meanwhile. Import again.',
    zh: '另一程序中的记忆在此期间已更改，请再次导入。',
  },
  'dataImport.failure.MEMORY_CONTENT_INVALID': {
    en: 'The memory there contains text that tries to give the agent orders, so it was not imported.',
    zh: '另一程序的记忆中包含试图向助手下达指令的文本，因此未导入。',
  },
  'dataImport.failure.MEMORY_SIZE_LIMIT': {
    en: 'The memory there is too long to be imported. Shorten it there and import again.',
    zh: '另一程序的记忆过长，无法导入。请在原程序中精简后再次导入。',
  },
  'dataImport.failure.MEMORY_BACKUP_REQUIRED': {
    en: 'The memory here would be lost, so nothing of it was replaced. Import again and confirm it.',
    zh: '这里的记忆会丢失，因此未作替换。请再次导入并确认。',
  },
  'dataImport.failure.unknown': {
    en: 'Something went wrong. What has been added stays: import again to bring the rest.',
    zh: '出现问题。已添加的内容会保留，请再次导入以补齐其余内容。',
  },
} satisfies Texts;
