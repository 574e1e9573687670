import type { Texts } from '../texts.ts';

/**
 * Texts that only the page of connectors shows. Some keys are built at run time: `connectors.failure.<code>` and
 * `connector.enterpriseSubmission.<reason>`.
 */
export const connectorScreenTexts = {
  'computerUse.group': { en: 'Built in', zh: '内置' },
  'computerUse.title': { en: 'Computer use', zh: '电脑操作' },
  'computerUse.text': {
    en: 'Lets the agent see your screen and operate your apps with the mouse and keyboard.',
    zh: '允许助手查看屏幕，并用鼠标和键盘操作您的应用。',
  },
  'computerUse.starting': { en: 'Downloading and starting…', zh: '正在下载并启动…' },
  'computerUse.failed': {
    en: 'Computer use could not be set up. Check your internet connection and try again, or ask your administrator.',
    zh: '无法启用电脑操作。请检查网络连接后重试，或联系管理员。',
  },
  'computerUse.notRunning': {
    en: 'It is switched on, but not running.',
    zh: '已开启，但未在运行。',
  },
  'computerUse.active': { en: 'The agent is operating your computer', zh: '助手正在操作您的电脑' },
  'computerUse.lost': {
    en: 'Computer use has stopped. Reconnect it under Add-ons, Connectors.',
    zh: '电脑操作已停止。请在“扩展”的“连接器”中重新连接。',
  },
  'computerUse.platform_unsupported': {
    en: 'Not supported on this system. It needs macOS or Windows.',
    zh: '此系统不支持，需要 macOS 或 Windows。',
  },
  'computerUse.architecture_unsupported': {
    en: 'Not supported on this processor.',
    zh: '不支持此处理器。',
  },
  'computerUse.macos_version_unsupported': {
    en: 'It needs macOS 14 or later.',
    zh: '需要 macOS 14 或更高版本。',
  },
  'computerUse.runtime_not_released': {
    en: 'This version of the application does not include it.',
    zh: '此版本的应用不包含该功能。',
  },
  'connectors.text': {
    en: 'Connectors let the agent work with your other apps and services, such as your notes, calendar or files.',
    zh: '连接器让助手可以使用您的其他应用和服务，例如笔记、日历或文件。',
  },
  'connectors.none': { en: 'No connectors yet', zh: '还没有连接器' },
  'connectors.none.text': {
    en: 'Choose one from the market and sign in. The agent can use it in your next task.',
    zh: '从市场中选择一个并登录，助手即可在下一个任务中使用。',
  },
  'connectors.browse': { en: 'Browse the market', zh: '浏览市场' },
  'connectors.search': { en: 'Search installed', zh: '搜索已安装' },
  'connectors.builtin': { en: 'Apps on this computer', zh: '本机应用' },
  'connectors.hosted': { en: 'Online apps', zh: '在线应用' },
  'connectors.otherWays': { en: 'More ways to add', zh: '其他添加方式' },
  'connectors.add.text': {
    en: 'For connectors that are not in the market. The provider’s instructions name the command or the URL (look for “MCP server”).',
    zh: '用于市场中没有的连接器。命令或 URL 请查看服务方的说明（查找“MCP 服务器”）。',
  },
  'connectors.add': { en: 'Add a connector', zh: '添加连接器' },
  'connectors.addOwn': { en: 'Add your own', zh: '添加自定义连接器' },
  'connectors.change': { en: 'Edit “{name}”', zh: '编辑“{name}”' },
  'connectors.connect': { en: 'Connect', zh: '连接' },
  'connectors.connectTo': { en: 'Connect to {name}', zh: '连接 {name}' },
  'connectors.turnOn': { en: 'Switch on', zh: '开启' },
  'connectors.setUp': { en: 'Set up', zh: '设置' },
  'connectors.signIn': { en: 'Sign in', zh: '登录' },
  'connectors.signIn.waiting': {
    en: 'Continue in your browser',
    zh: '请在浏览器中继续登录',
  },
  'connectors.signIn.cancel': { en: 'Cancel sign-in', zh: '取消登录' },
  'connectors.signOut': { en: 'Sign out', zh: '退出登录' },
  'connectors.diagnose': { en: 'Ask the agent to find the problem', zh: '让助手排查问题' },
  'connectors.diagnose.message': {
    en: 'The connector “{name}” does not work. Find out why, and tell me in plain words what to do. What the application knows about it is in this file: {file}',
    zh: '连接器“{name}”无法使用。请找出原因，并用简单的话告诉我该怎么做。应用记录的相关信息在这个文件中：{file}',
  },
  'connectors.edit': { en: 'Edit', zh: '编辑' },
  'connectors.reconnect': { en: 'Reconnect', zh: '重新连接' },
  'connectors.remove': { en: 'Remove', zh: '移除' },
  'connectors.remove.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'connectors.remove.text': {
    en: 'The agent will no longer be able to use its tools, and its saved credentials will be deleted.',
    zh: '助手将无法再使用其工具，已保存的凭据也会删除。',
  },
  'connectors.more': { en: 'More options for {name}', zh: '{name} 的更多操作' },
  'connectors.tools': { en: { one: '{count} tool', other: '{count} tools' }, zh: '{count} 个工具' },
  'connectors.toolsOn': {
    en: { one: '{enabled} of {count} tool', other: '{enabled} of {count} tools' },
    zh: '已开启 {enabled}/{count} 个工具',
  },
  'connectors.toolsOf': { en: 'Tools of {name}', zh: '{name} 的工具' },

  'connectors.market.search': { en: 'Search connectors', zh: '搜索连接器' },
  'connectors.market.signsIn': {
    en: 'After the installation, you sign in to {name} in your browser.',
    zh: '安装后，请在浏览器中登录 {name}。',
  },
  'connectors.market.runs': { en: 'Runs on this computer', zh: '在本机运行' },
  'connectors.market.reaches': { en: 'Connects to', zh: '连接到' },
  'connectors.market.bringsProgram': {
    en: 'It needs {program}, which this computer does not have yet. It will be installed too.',
    zh: '它需要 {program}，本机尚未安装，将一并安装。',
  },
  'connectors.market.needsProgram': {
    en: 'It needs {program}, which this computer does not have yet. Install that first.',
    zh: '它需要 {program}，但本机尚未安装。请先安装。',
  },
  'connectors.market.connecting': {
    en: 'The first time, this can take a minute.',
    zh: '首次连接可能需要一分钟。',
  },
  'connectors.market.ready': {
    en: 'The agent can use it from now on. Just ask in a task.',
    zh: '助手现在就可以使用它，在任务中直接提出需求即可。',
  },
  'connectors.enterprise.none': {
    en: 'Your organisation offers no connectors yet',
    zh: '您的组织尚未提供连接器',
  },

  'connectors.parameters.change': { en: 'Change keys and settings', zh: '更改密钥和设置' },
  'connectors.guided.text': { en: 'Configuration', zh: '配置' },
  'connectors.guided.hint': {
    en: 'Copy the configuration that the provider’s page shows you, and paste it here.',
    zh: '复制服务方页面显示的配置，并粘贴到此处。',
  },

  'connectors.link.add': { en: 'Add the connector “{name}”?', zh: '添加连接器“{name}”？' },
  'connectors.link.change': {
    en: 'Replace the environment variables of “{name}”?',
    zh: '替换“{name}”的环境变量？',
  },
  'connectors.link.known': { en: 'You already have “{name}”', zh: '您已有“{name}”' },
  'connectors.link.text': {
    en: 'A link proposes this, and any website can open such a link. Agree only if you trust where it comes from.',
    zh: '此操作由链接发起，任何网站都可以打开此类链接。仅在信任其来源时才同意。',
  },
  'connectors.import': { en: 'Import connectors', zh: '导入连接器' },
  'connectors.import.short': {
    en: 'From another app’s mcp.json',
    zh: '来自其他应用的 mcp.json',
  },
  'connectors.import.text': {
    en: 'Other apps keep their connectors in a file that is often called mcp.json. Choose it, or paste its text.',
    zh: '其他应用通常把连接器保存在名为 mcp.json 的文件中。选择该文件，或粘贴其内容。',
  },
  'connectors.import.file': { en: 'Choose a file', zh: '选择文件' },
  'connectors.import.paste': { en: 'Or paste the text', zh: '或粘贴文本' },
  'connectors.import.found': { en: 'Will be added', zh: '将添加' },
  'connectors.import.exists': { en: 'already there', zh: '已存在' },
  'connectors.import.unusable': { en: 'Cannot be added', zh: '无法添加' },
  'connectors.import.unusable.name-reserved': {
    en: 'The app uses this name itself. Choose another one in the text.',
    zh: '应用本身使用此名称。请在文本中改用其他名称。',
  },
  'connectors.import.unusable.name-invalid': {
    en: 'The name is empty, longer than 100 characters, or starts or ends with a space.',
    zh: '名称为空、超过 100 个字符，或以空格开头或结尾。',
  },
  'connectors.import.unusable.address-missing': {
    en: 'The text names neither a program to start nor an address to connect to.',
    zh: '文本中既没有要启动的程序，也没有要连接的地址。',
  },
  'connectors.import.unusable.config-invalid': {
    en: 'One of its settings is not valid. Check its address and its other values.',
    zh: '其中有一项设置无效。请检查地址和其他值。',
  },
  'connectors.import.unusable.market-only': {
    en: 'Connectors of this kind can only be installed from the market.',
    zh: '此类连接器只能从市场安装。',
  },
  'connectors.import.action': { en: 'Add', zh: '添加' },
  'connectors.import.add': {
    en: { one: 'Add {count} connector', other: 'Add {count} connectors' },
    zh: '添加 {count} 个连接器',
  },
  'connectors.import.done': {
    en: { one: '{count} connector added', other: '{count} connectors added' },
    zh: '已添加 {count} 个连接器',
  },
  'connectors.import.empty': {
    en: 'Choose a file or paste its text.',
    zh: '请选择文件或粘贴文本。',
  },
  'connectors.import.nothing': {
    en: 'There are no connectors in this text.',
    zh: '此文本中没有连接器。',
  },
  'connectors.import.noneUsable': {
    en: 'None of these connectors can be added.',
    zh: '这些连接器都无法添加。',
  },
  'connectors.import.noneChosen': {
    en: 'Choose at least one connector that you do not have yet.',
    zh: '请至少选择一个尚未添加的连接器。',
  },
  'connectors.import.tooLarge': {
    en: 'This file is larger than 1 MB, so it is probably not the right one.',
    zh: '该文件超过 1 MB，可能不是正确的文件。',
  },
  'connectors.import.unreadable': {
    en: 'This file could not be read. Check that you may open it, then choose it again.',
    zh: '无法读取该文件。请确认您有权打开它，然后重新选择。',
  },

  'connectors.apiKey': { en: 'Add a connector package', zh: '添加连接器包' },
  'connectors.apiKey.short': {
    en: 'A ZIP file that asks for an API key',
    zh: '需要 API 密钥的 ZIP 文件',
  },
  'connectors.apiKey.replaces': {
    en: 'This replaces the connector of the same name.',
    zh: '这将替换同名的连接器。',
  },

  'connector.subTabs.enterprise': { en: 'Your organisation', zh: '企业市场' },
  'connector.subTabs.market': { en: 'Market', zh: '市场' },
  'connector.subTabs.installed': { en: 'Installed', zh: '已安装' },
  'connector.installedCountAria': {
    en: { one: '{count} installed connector', other: '{count} installed connectors' },
    zh: '已安装 {count} 个连接器',
  },
  'connector.installed.uninstall': { en: 'Remove', zh: '移除' },

  'plugins.connectorConflict.title': {
    en: 'You have this connector twice',
    zh: '此连接器存在两份',
  },
  'plugins.mcpEnableConflict.description': {
    en: 'The plugin “{pluginFolder}” brings a connector “{serverName}” of its own. Which one should the agent use?',
    zh: '插件“{pluginFolder}”自带连接器“{serverName}”。助手应使用哪一个？',
  },
  'plugins.mcpEnableConflict.usePlugin': { en: 'Use the plugin’s', zh: '使用插件自带的' },
  'plugins.mcpEnableConflict.useMcp': { en: 'Use mine', zh: '使用我的' },
  'mcp.diagnoseVmConfirm.title': { en: 'Switch off the virtual machine?', zh: '关闭虚拟机？' },
  'mcp.diagnoseVmConfirm.description': {
    en: 'From inside it, the agent cannot see the connector’s program. You can switch it on again in the settings.',
    zh: '在虚拟机中，助手无法查看连接器的程序。之后可在设置中重新开启。',
  },
  'mcp.diagnoseVmConfirm.cancel': { en: 'Cancel', zh: '取消' },
  'mcp.diagnoseVmConfirm.confirm': { en: 'Switch off and continue', zh: '关闭并继续' },

  'connector.enterpriseSubmission.open': {
    en: 'Offer to your organisation',
    zh: '提交到企业市场',
  },
  'connector.enterpriseSubmission.title': {
    en: 'Offer “{name}” to your organisation',
    zh: '将“{name}”提交到企业市场',
  },
  'connector.enterpriseSubmission.text': {
    en: 'After a review, your colleagues can install it. Your keys and passwords are not sent.',
    zh: '审核通过后，同事即可安装。您的密钥和密码不会发送。',
  },
  'connector.enterpriseSubmission.description': { en: 'Description', zh: '说明' },
  'connector.enterpriseSubmission.submit': { en: 'Submit', zh: '提交' },
  'connector.enterpriseSubmission.submissionInProgress': {
    en: 'This connector is already being reviewed.',
    zh: '该连接器正在审核中。',
  },
  'connector.enterpriseSubmission.unauthorized': {
    en: 'Sign in again, and then submit it once more.',
    zh: '请重新登录后再提交。',
  },
  'connector.enterpriseSubmission.forbidden': {
    en: 'Your organisation does not allow you to submit connectors.',
    zh: '您的组织不允许您提交连接器。',
  },
  'connector.enterpriseSubmission.unavailable': {
    en: 'The market is not available right now. Try again later.',
    zh: '市场暂时不可用，请稍后重试。',
  },
  'connector.enterpriseSubmission.failed': {
    en: 'The connector could not be submitted. Try again.',
    zh: '提交失败，请重试。',
  },
  'connector.enterpriseSubmission.successDialog.title': { en: 'Submitted', zh: '已提交' },
  'connector.enterpriseSubmission.successDialog.description': {
    en: 'Your organisation will review the connector before others can see it.',
    zh: '您的组织审核通过后，其他人才能看到该连接器。',
  },
  'connector.enterpriseSubmission.successDialog.acknowledge': { en: 'OK', zh: '知道了' },

  'connector.pellum.title': { en: 'From your Pellum hub', zh: '来自 Pellum' },
  'connector.pellum.add': { en: 'Add', zh: '添加' },
  'connector.pellum.addFailed': {
    en: 'The connector could not be added. Try again.',
    zh: '添加连接器失败，请重试。',
  },
  'connector.pellum.unavailable': {
    en: 'Your Pellum connectors could not be loaded.',
    zh: '无法加载您的 Pellum 连接器。',
  },

  'connector.builtin.apple': { en: 'Apple apps', zh: 'Apple 应用' },
  'connector.builtin.apple.text': {
    en: 'Calendar, Reminders, Notes and other apps of this Mac.',
    zh: '这台 Mac 上的日历、提醒事项、备忘录等应用。',
  },
  'connector.builtin.ms365': { en: 'Microsoft 365', zh: 'Microsoft 365' },
  'connector.builtin.ms365.text': {
    en: 'Outlook, OneDrive, Teams and other apps of your Microsoft account.',
    zh: '您的 Microsoft 账号中的 Outlook、OneDrive、Teams 等应用。',
  },
  'connector.builtin.ms365.failed': {
    en: 'The state of Microsoft 365 could not be read.',
    zh: '无法读取 Microsoft 365 的状态。',
  },
  'connector.builtin.google': { en: 'Google Workspace', zh: 'Google Workspace' },
  'connector.builtin.google.text': {
    en: 'Gmail, Calendar and Drive of your Google account.',
    zh: '您的 Google 账号中的 Gmail、日历和云端硬盘。',
  },
  'connector.builtin.browser': { en: 'Browser', zh: '浏览器' },
  'connector.builtin.browser.text': {
    en: 'Lets the agent read and operate web pages.',
    zh: '让助手可以阅读和操作网页。',
  },
  'connector.builtin.browser.how': {
    en: 'The agent opens pages in a window of its own, where you can watch and take over.',
    zh: '助手会在单独的窗口中打开网页，您可以随时查看或接管。',
  },
  'connector.builtin.kpw': { en: 'Workspace tools', zh: '办公工具' },
  'connector.builtin.kpw.text': {
    en: 'Messages, documents and calendars of your workspace.',
    zh: '您的办公空间中的消息、文档和日历。',
  },
  'connector.builtin.lark': { en: 'Lark', zh: '飞书' },
  'connector.builtin.lark.text': {
    en: 'Messages, documents and calendars in Lark.',
    zh: '飞书中的消息、文档和日历。',
  },
  'connector.builtin.wecom': { en: 'WeCom', zh: '企业微信' },
  'connector.builtin.wecom.text': {
    en: 'Messages, documents and calendars in WeCom.',
    zh: '企业微信中的消息、文档和日历。',
  },
  'connector.builtin.other': { en: 'Built-in connector', zh: '内置连接器' },
  'connector.builtin.other.text': {
    en: 'This connector comes with the application.',
    zh: '此连接器随应用提供。',
  },
  'connector.builtin.other.how': {
    en: 'The agent uses it when a task calls for it.',
    zh: '任务需要时，助手会使用它。',
  },
  'connector.builtin.tool.how': {
    en: 'It is installed as a tool on this computer and uses your sign-in there.',
    zh: '它作为工具安装在本机，并使用您在本机的登录状态。',
  },
  'connector.builtin.installing': { en: 'Installing…', zh: '正在安装…' },

  'connectors.form.name': { en: 'Name', zh: '名称' },
  'connectors.form.nameMissing': { en: 'Enter a name.', zh: '请输入名称。' },
  'connectors.form.kind': { en: 'Connection type', zh: '连接类型' },
  'connectors.form.program': { en: 'Local program', zh: '本机程序' },
  'connectors.form.web': { en: 'Web service', zh: '网络服务' },
  'connectors.form.command': { en: 'Command', zh: '命令' },
  'connectors.form.command.hint': {
    en: 'Put quotes around arguments that contain spaces.',
    zh: '包含空格的参数请加引号。',
  },
  'connectors.form.argumentsKept': {
    en: 'Saved arguments are hidden because they may contain passwords. To change them, enter the full command.',
    zh: '已保存的参数可能包含密码，因此已隐藏。如需更改，请输入完整命令。',
  },
  'connectors.form.keepArguments': { en: 'Keep the saved arguments', zh: '保留已保存的参数' },
  'connectors.form.commandMissing': { en: 'Enter a command.', zh: '请输入命令。' },
  'connectors.form.quoteOpen': { en: 'A closing quote is missing.', zh: '缺少右引号。' },
  'connectors.form.url': { en: 'URL', zh: 'URL' },
  'connectors.form.urlWrong': {
    en: 'Enter a URL that starts with https:// or http://.',
    zh: '请输入以 https:// 或 http:// 开头的 URL。',
  },
  'connectors.form.notEncrypted': {
    en: 'http:// is not encrypted, so others on the way can read your keys. Use https:// if the service offers it.',
    zh: 'http:// 未加密，途中的其他人可能读取您的密钥。如果服务支持，请使用 https://。',
  },
  'connectors.form.clientId': { en: 'Client ID', zh: '客户端 ID' },
  'connectors.form.clientId.hint': {
    en: 'Only for services where you have to register an app before you can sign in.',
    zh: '仅适用于需要先注册应用才能登录的服务。',
  },
  'connectors.form.timeout': { en: 'Time limit per request, in seconds', zh: '单次请求时限（秒）' },
  'connectors.form.timeout.default': { en: 'Automatic', zh: '自动' },
  'connectors.form.timeoutWrong': { en: 'Enter a number above 0.', zh: '请输入大于 0 的数字。' },
  'connectors.form.variables': { en: 'Environment variables', zh: '环境变量' },
  'connectors.form.headers': { en: 'Headers', zh: '请求头' },
  'connectors.form.secretName': { en: 'Name', zh: '名称' },
  'connectors.form.secretValue': { en: 'Value of {name}', zh: '{name} 的值' },
  'connectors.form.secretValue.short': { en: 'Value', zh: '值' },
  'connectors.form.addSecret': { en: 'Add', zh: '添加' },
  'connectors.form.removeSecret': { en: 'Remove {name}', zh: '移除 {name}' },

  'mcp.status.disabled': { en: 'Off', zh: '已关闭' },
  'mcp.status.pending': { en: 'Connecting', zh: '连接中' },
  'mcp.status.connected': { en: 'Connected', zh: '已连接' },
  'mcp.status.ready': { en: 'Ready', zh: '就绪' },
  'mcp.status.unhealthy': { en: 'Not responding', zh: '无响应' },
  'mcp.status.failed': { en: 'Connection failed', zh: '连接失败' },
  'mcp.status.needsAuth': { en: 'Sign-in required', zh: '需要登录' },
  'mcp.status.discovering': { en: 'Signing in', zh: '正在登录' },
  'mcp.status.needsSetup': { en: 'Setup required', zh: '需要设置' },

  'connectors.failure.signIn': {
    en: 'This service needs to know who you are. Sign in to use it.',
    zh: '此服务需要确认您的身份，请登录后使用。',
  },
  'connectors.failure.signInAgain': {
    en: 'You have signed in several times, but the service still refuses the access.',
    zh: '已多次登录，但服务仍拒绝访问。',
  },
  'connectors.failure.authentication': {
    en: 'The server rejected the credentials. Check the connector’s headers.',
    zh: '服务器不接受当前凭据，请检查请求头设置。',
  },
  'connectors.failure.timeout': {
    en: 'The connection timed out. Retrying automatically.',
    zh: '连接超时，正在自动重试。',
  },
  'connectors.failure.dns': {
    en: 'Server not found. Check the URL and your connection.',
    zh: '找不到服务器，请检查 URL 和网络连接。',
  },
  'connectors.failure.connection_refused': {
    en: 'The server refused the connection. Check that it is running and that the URL is correct.',
    zh: '服务器拒绝连接，请确认服务器已启动且 URL 正确。',
  },
  'connectors.failure.connection_reset': {
    en: 'The server closed the connection. Retrying automatically.',
    zh: '服务器中断了连接，正在自动重试。',
  },
  'connectors.failure.tls': {
    en: 'The server’s certificate is not trusted. Check the URL and your network.',
    zh: '服务器证书不受信任，请检查 URL 和网络。',
  },
  'connectors.failure.process_not_found': {
    en: 'Program not found. Install it or check the command.',
    zh: '找不到该程序，请安装或检查命令。',
  },
  'connectors.failure.program': {
    en: 'It needs {program}, which is not installed on this computer. Install it, and then reconnect.',
    zh: '它需要 {program}，但本机尚未安装。请安装后重新连接。',
  },
  'connectors.failure.installProgram': { en: 'Install {program}', zh: '安装 {program}' },
  'connectors.failure.getProgram': { en: 'Get {program}', zh: '下载 {program}' },
  'connectors.failure.unknown': {
    en: 'The connection failed with this message:',
    zh: '连接失败，错误信息：',
  },

  'connectors.cloudBlocked': {
    en: 'A firewall in front of {host} has blocked the request (HTTP {status}). Ask your administrator to allow it.',
    zh: '{host} 前的防火墙拦截了请求（HTTP {status}）。请联系管理员放行。',
  },
} satisfies Texts;
