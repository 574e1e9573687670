import type { Texts } from '../texts.ts';

/** Texts of the settings. Connectors and skills have their own tables. */
export const settingsTexts = {
  'settings.title': { en: 'Settings', zh: '设置' },
  'settings.getKey': { en: 'Get a key from {name}', zh: '前往 {name} 获取密钥' },

  'settings.general': { en: 'General', zh: '通用' },
  'settings.theme': { en: 'Theme', zh: '主题' },
  'settings.theme.keywords': { en: 'dark light mode appearance', zh: '深色 浅色 夜间 模式 外观' },
  'settings.sameAsSystem': { en: 'System default', zh: '跟随系统' },
  'settings.light': { en: 'Light', zh: '浅色' },
  'settings.dark': { en: 'Dark', zh: '深色' },

  'settings.preventSleep': { en: 'Keep the computer awake', zh: '防止电脑休眠' },
  'settings.preventSleep.text': {
    en: 'Long and scheduled tasks stop when the computer goes to sleep.',
    zh: '电脑休眠时，长时间运行的任务和定时任务会中断。',
  },
  'settings.preventSleep.unavailable': {
    en: 'This system doesn’t allow it.',
    zh: '当前系统不允许此操作。',
  },
  'settings.preventSleep.interrupted': {
    en: 'The task stopped because the computer went to sleep.',
    zh: '任务因电脑休眠而中断。',
  },
  'settings.preventSleep.open': { en: 'Keep awake…', zh: '防止休眠…' },
  'settings.taskFolder': { en: 'Default task folder', zh: '默认任务文件夹' },
  'settings.taskFolder.own': {
    en: 'Tasks for which you choose no folder save their files under “NuvikWork” in your documents.',
    zh: '未选择文件夹的任务会将文件保存在“文档”中的“NuvikWork”下。',
  },
  'settings.taskFolder.chosen': {
    en: 'Tasks for which you choose no folder save their files in {folder}',
    zh: '未选择文件夹的任务会将文件保存在 {folder}',
  },
  'settings.taskFolder.choose': { en: 'Choose a folder', zh: '选择文件夹' },
  'settings.taskFolder.reset': { en: 'Reset', zh: '重置' },
  'settings.taskFolder.unavailable': {
    en: 'Can’t write to this folder. Choose one where you can create files.',
    zh: '无法写入此文件夹。请选择可以创建文件的文件夹。',
  },

  'settings.account': { en: 'Account', zh: '账号' },
  'settings.account.text': {
    en: 'Your tasks and files are stored on this computer. Signing out does not delete them.',
    zh: '您的任务和文件保存在本机，退出登录不会删除它们。',
  },

  'settings.models': { en: 'Models', zh: '模型' },
  'settings.models.keywords': { en: 'API key provider engine', zh: 'API 密钥 服务商 引擎' },
  'settings.thinking': { en: 'Thinking effort', zh: '思考程度' },
  'settings.thinking.text': {
    en: 'Higher effort gives better results on hard tasks but takes longer.',
    zh: '思考程度越高，复杂任务的效果越好，但耗时更长。',
  },
  'settings.thinking.unset': { en: 'Model default', zh: '模型默认' },
  'settings.thinking.off': { en: 'Off', zh: '关闭' },
  'settings.thinking.low': { en: 'Low', zh: '低' },
  'settings.thinking.medium': { en: 'Medium', zh: '中' },
  'settings.thinking.high': { en: 'High', zh: '高' },

  'settings.permissions': { en: 'Permissions', zh: '权限' },
  'settings.permissions.keywords': { en: 'approvals ask full access', zh: '审批 询问 完全访问' },
  'settings.permissions.text': {
    en: 'Choose when the agent needs your approval. Applies to all tasks, including running ones.',
    zh: '选择助手何时需要您的批准。适用于所有任务，包括正在运行的任务。',
  },
  'settings.permissions.request_approval': {
    en: 'The agent can read the task’s files. It asks before it runs a command, changes a file or opens a web page. You can allow an action for the rest of the task.',
    zh: '助手可自行读取任务中的文件。运行命令、更改文件或打开网页之前会先询问您。您也可以在该任务中一直允许相同的操作。',
  },
  'settings.permissions.restricted_access': {
    en: 'The agent asks before it runs a command, changes a file or opens a web page. Files outside the task stay hidden from it until you allow them. Switch off “Restrict reading” under Security to lift this.',
    zh: '助手运行命令、更改文件或打开网页之前会先询问您。任务范围外的文件在您允许之前对它不可见。可在“安全”中关闭读取限制。',
  },
  'settings.permissions.auto_review': {
    en: 'The agent reads and edits the task’s files without asking, inside the sandbox. A model checks scripts and whatever could delete, replace or send something. It approves what is safe and asks you about the rest. If you use a model of your own, that model also does the checking. It can make mistakes.',
    zh: '助手可在沙箱内直接读取和编辑任务中的文件。模型会检查脚本以及可能删除、替换或发送内容的操作，批准安全的，其余的询问您。如果您使用自己的模型，检查也由该模型完成。它也可能出错。',
  },
  'settings.permissions.full_access': {
    en: 'The agent can run programs, change any of your files and send data to the internet without asking. Mistakes, or instructions hidden in files and web pages, can cause damage. It still asks before it sends or shares something in your accounts, opens your keys, changes this application or deletes many files at once.',
    zh: '助手无需询问即可运行程序、更改您的任何文件、向网络发送数据。失误或隐藏在文件、网页中的指令都可能造成损害。在您的账号中发送或共享内容、打开您的密钥、更改本应用或一次删除大量文件之前，它仍会询问。',
  },
  'settings.questionAutoSelect': { en: 'Continue if I don’t answer', zh: '我未回答时自动继续' },
  'settings.questionAutoSelect.text': {
    en: 'After one minute, the agent continues with its recommended answer. Approvals always wait for you.',
    zh: '一分钟后，助手将按推荐答案继续。审批请求始终等待您确认。',
  },
  'settings.permissions.review.missing': {
    en: 'Auto-review needs the sandbox, which you can switch on under Security, and a model with a large enough context.',
    zh: '自动审查需要沙箱（可在“安全”中开启）以及上下文足够大的模型。',
  },
  'settings.permissions.hooks': { en: 'Your hooks', zh: '您的钩子' },
  'settings.permissions.hooks.text': {
    en: 'Commands of your own that run before or after the agent’s steps and can block them. Define them in {file}.',
    zh: '您自己的命令，在助手的操作之前或之后运行，并可阻止操作。请在 {file} 中定义。',
  },
  'settings.permissions.hooks.count': { en: '{count} active', zh: '已启用 {count} 个' },
  'settings.permissions.hooks.broken': {
    en: 'Your hooks are not running, because {file} has an error. Correct the file or remove it.',
    zh: '{file} 有错误，您的钩子未运行。请更正或删除该文件。',
  },
  'settings.permissions.hooks.outdated': {
    en: '{file} has an error. Your previous hooks stay in force until you correct it or quit the app.',
    zh: '{file} 有错误。在您更正该文件或退出应用之前，先前的钩子仍然有效。',
  },
  'settings.permissions.fallback': {
    en: '“{mode}” is currently unavailable. The agent will ask for your approval instead.',
    zh: '“{mode}”暂不可用。助手将改为请求您的批准。',
  },

  'settings.keyboard': { en: 'Keyboard shortcuts', zh: '键盘快捷键' },
  'settings.network': { en: 'Network', zh: '网络' },
  'settings.about': { en: 'About', zh: '关于' },

  'auth.signOut.keywords': {
    en: 'log out logout switch user',
    zh: '登出 注销 切换用户',
  },
  'settings.about.keywords': { en: 'help support version', zh: '帮助 支持 版本' },
  'settings.about.data.keywords': { en: 'backup back up copy', zh: '备份 复制' },
  'settings.security.keywords': { en: 'privacy protection', zh: '隐私 保护' },
  'settings.usage.keywords': { en: 'cost price credits tokens limit', zh: '费用 价格 额度 限额' },
  'putAway.trash.keywords': {
    en: 'delete deleted restore recover recycle bin',
    zh: '删除 恢复 还原 垃圾箱 垃圾桶',
  },
  'sidebar.export.keywords': { en: 'save download', zh: '保存 下载' },
  'settings.group.personal': { en: 'Personal', zh: '个人' },
  'settings.group.agent': { en: 'Agent', zh: '助手' },
  'settings.group.extensions': { en: 'Connections', zh: '连接' },
  'settings.group.system': { en: 'System', zh: '系统' },
  'settings.developer': { en: 'For developers', zh: '开发者' },
  'settings.developer.text': {
    en: 'For those who write software or manage computers. Nobody needs these settings for office work.',
    zh: '面向开发者和 IT 管理员。日常办公无需使用这些设置。',
  },
  'settings.group.advanced': { en: 'Advanced', zh: '高级' },

  'settings.font': { en: 'Font', zh: '字体' },
  'settings.font.keywords': {
    en: 'size text larger smaller zoom',
    zh: '字号 大小 文字 放大 缩小 缩放',
  },
  'settings.font.text': {
    en: 'To make everything larger or smaller, press {key} with + or −.',
    zh: '按住 {key} 再按 + 或 −，可放大或缩小全部内容。',
  },
  'settings.font.sans': { en: 'Sans serif', zh: '无衬线' },
  'settings.font.serif': { en: 'Serif', zh: '衬线' },
  'settings.gpu': { en: 'Graphics acceleration', zh: '图形加速' },
  'settings.gpu.text': {
    en: 'Switch this off if windows flicker or stay blank. It takes effect at the next start.',
    zh: '如果窗口闪烁或空白，请关闭此项。下次启动时生效。',
  },
  'settings.gpu.unsupported': {
    en: 'This cannot be changed on this system.',
    zh: '当前系统不支持更改此项。',
  },
  'settings.autoLaunch': { en: 'Start at login', zh: '登录时启动' },
  'settings.autoLaunch.keywords': { en: 'autostart startup boot', zh: '开机 自动启动 自启' },
  'settings.autoLaunch.text': {
    en: 'Scheduled tasks run only while the application is open.',
    zh: '定时任务仅在应用打开时运行。',
  },
  'settings.closeWindow': { en: 'When the last window closes', zh: '关闭最后一个窗口时' },
  'settings.closeWindow.text': {
    en: 'In the background, tasks and schedules go on. This needs a system tray.',
    zh: '在后台运行时，任务和定时任务会继续执行。需要系统托盘。',
  },
  'settings.closeWindow.ask': { en: 'Ask', zh: '询问' },
  'settings.closeWindow.minimize': { en: 'Run in the background', zh: '在后台运行' },
  'settings.closeWindow.quit': { en: 'Quit', zh: '退出' },
  'settings.models.forNewTasks': {
    en: 'The default model for new tasks. You can switch models in any task.',
    zh: '新任务的默认模型。您可以在任意任务中切换模型。',
  },
  'settings.models.none': { en: 'No models available', zh: '没有可用的模型' },
  'settings.models.none.text': {
    en: 'Couldn’t load the models. Check your connection and try again.',
    zh: '无法加载模型列表。请检查网络后重试。',
  },
  'settings.keyboard.anywhere': { en: 'General', zh: '通用' },
  'settings.keyboard.writing': { en: 'Messages', zh: '消息' },
  'settings.keyboard.send': { en: 'Send message', zh: '发送消息' },
  'settings.keyboard.newLine': { en: 'New line', zh: '换行' },
  'settings.keyboard.read': { en: 'Scroll the conversation', zh: '滚动对话' },
  'settings.keyboard.asked': { en: 'Approvals', zh: '审批' },
  'settings.keyboard.tasks': { en: 'Task list', zh: '任务列表' },
  'settings.keyboard.move': { en: 'Previous or next task', zh: '上一个或下一个任务' },
  'settings.keyboard.open': { en: 'Open', zh: '打开' },
  'settings.keyboard.rename': { en: 'Rename', zh: '重命名' },
  'settings.keyboard.reorder': { en: 'Move up or down', zh: '上移或下移' },
  'settings.keyboard.delete': { en: 'Move to trash', zh: '移到回收站' },

  'settings.proxy': { en: 'Proxy', zh: '代理' },
  'settings.proxy.text': {
    en: 'Not used for servers on this computer, or by programs that the agent runs.',
    zh: '不用于本机上的服务器，也不用于助手运行的程序。',
  },
  'settings.proxy.system': { en: 'Use system proxy', zh: '使用系统代理' },
  'settings.proxy.direct': { en: 'No proxy', zh: '不使用代理' },
  'settings.proxy.manual': { en: 'Manual', zh: '手动设置' },
  'settings.proxy.address': { en: 'Address', zh: '地址' },
  'settings.proxy.address.hint': {
    en: 'HTTP or SOCKS5. If the proxy needs a sign-in, write http://name:password@proxy.example:8080.',
    zh: '支持 HTTP 和 SOCKS5。如代理需要登录，请写作 http://用户名:密码@proxy.example:8080。',
  },
  'settings.proxy.save': { en: 'Save', zh: '保存' },
  'settings.proxy.saved': { en: 'Proxy settings saved.', zh: '代理设置已保存。' },
  'settings.proxy.empty': { en: 'Enter the proxy address.', zh: '请输入代理地址。' },
  'settings.proxy.invalid_scheme': {
    en: 'The address must start with http://, https://, socks5:// or socks5h://.',
    zh: '请以 http://、https://、socks5:// 或 socks5h:// 开头。',
  },
  'settings.proxy.invalid_format': {
    en: 'Enter a valid address, such as http://proxy.example:8080.',
    zh: '地址格式不正确。示例：http://proxy.example:8080。',
  },
  'settings.proxy.missing_host': { en: 'Enter the proxy’s host name.', zh: '缺少代理主机名。' },
  'settings.proxy.path_not_allowed': {
    en: 'Remove everything after the port number.',
    zh: '请删除端口号之后的内容。',
  },
  'settings.proxy.missing_port': {
    en: 'Add a port number, as in http://proxy.example:8080.',
    zh: '请加上端口，例如 http://proxy.example:8080。',
  },
  'settings.proxy.invalid_port': {
    en: 'The port must be a number from 1 to 65535.',
    zh: '端口为 1 到 65535 之间的数字。',
  },

  'settings.about.version': { en: 'Version {version}', zh: '版本 {version}' },
  'settings.about.copyVersions': { en: 'Copy version info', zh: '复制版本信息' },
  'settings.about.data': { en: 'Data folder', zh: '数据文件夹' },
  'settings.about.logs': { en: 'Logs', zh: '日志' },
  'settings.about.open': { en: 'Open', zh: '打开' },
  'settings.about.openData': { en: 'Open data folder', zh: '打开数据文件夹' },
  'settings.about.openLogs': { en: 'Open logs folder', zh: '打开日志文件夹' },
  'settings.about.folderFailed': {
    en: 'No file manager was found. Copy the path instead.',
    zh: '未找到文件管理器。请改为复制路径。',
  },
  'settings.about.licences': { en: 'Open-source licences', zh: '开源许可证' },
  'settings.about.licences.text': {
    en: 'Third-party software used in this application',
    zh: '本应用使用的第三方软件',
  },
  'settings.about.show': { en: 'View', zh: '查看' },
} satisfies Texts;
