import type { Texts } from '../texts.ts';

/** The settings. Connectors and skills have texts of their own. */
export const settingsTexts = {
  'settings.title': { en: 'Settings', zh: '设置' },

  'settings.general': { en: 'General', zh: '通用' },
  'settings.theme': { en: 'Theme', zh: '主题' },
  'settings.language': { en: 'Language', zh: '语言' },
  'settings.sameAsSystem': { en: 'Same as the system', zh: '跟随系统' },
  'settings.light': { en: 'Light', zh: '浅色' },
  'settings.dark': { en: 'Dark', zh: '深色' },

  'settings.taskFolder': { en: 'Tasks without a folder', zh: '未指定文件夹的任务' },
  'settings.taskFolder.own': {
    en: 'Each gets a folder of its own among the data of the application.',
    zh: '每个任务在应用数据中都有自己的文件夹。',
  },
  'settings.taskFolder.chosen': {
    en: 'Each gets a folder of its own in {folder}',
    zh: '每个任务在 {folder} 中都有自己的文件夹',
  },
  'settings.taskFolder.choose': { en: 'Choose a folder', zh: '选择文件夹' },
  'settings.taskFolder.reset': { en: 'Reset', zh: '重置' },
  'settings.taskFolder.unavailable': {
    en: 'Tasks cannot work there. Choose a folder in which you can create files.',
    zh: '任务无法在该位置工作。请选择您可以创建文件的文件夹。',
  },

  'settings.account': { en: 'Account', zh: '账号' },
  'settings.account.text': {
    en: 'Your tasks and files stay on this computer. They are here again when you sign in with this account.',
    zh: '您的任务和文件保存在本机。使用此账号重新登录后即可继续使用。',
  },

  'settings.models': { en: 'Models', zh: '模型' },
  'settings.models.forNewTasks': {
    en: 'For new tasks. Each task can use another model.',
    zh: '用于新任务。每个任务都可以另选模型。',
  },
  'settings.models.none': {
    en: 'There is no model at the moment',
    zh: '目前没有可用的模型',
  },
  'settings.models.none.text': {
    en: 'The list could not be loaded. Check your network and try again.',
    zh: '无法加载模型列表。请检查网络后重试。',
  },
  'settings.models.noImages': { en: 'Reads no images', zh: '无法读取图片' },
  'settings.thinking': { en: 'Thinking', zh: '思考程度' },
  'settings.thinking.text': {
    en: 'More thinking helps with difficult tasks and takes longer.',
    zh: '思考越多，越适合困难的任务，但耗时更长。',
  },
  'settings.thinking.unset': { en: 'Up to the model', zh: '由模型决定' },
  'settings.thinking.off': { en: 'Off', zh: '关闭' },
  'settings.thinking.low': { en: 'Low', zh: '低' },
  'settings.thinking.medium': { en: 'Medium', zh: '中' },
  'settings.thinking.high': { en: 'High', zh: '高' },
  'settings.practice': { en: 'The practice model answers', zh: '当前由练习模型回答' },
  'settings.practice.text': {
    en: 'It only shows how everything works. For real tasks, connect any model server that speaks the Anthropic Messages API: put these lines into the file {file} in your home folder, with your own values.',
    zh: '它仅用于演示各项功能。要处理真实任务，请连接任一支持 Anthropic Messages API 的模型服务：在主目录的 {file} 文件中写入以下内容，并填入您自己的值。',
  },
  'settings.practice.check': { en: 'Check again', zh: '重新检查' },
  'settings.practice.unchanged': {
    en: 'Still the practice model. Check the lines in {file}.',
    zh: '仍为练习模型。请检查 {file} 中的内容。',
  },

  'settings.permissions': { en: 'Permissions', zh: '权限' },
  'settings.permissions.text': {
    en: 'Who decides what the agent may do on this computer. It holds for all tasks, at once.',
    zh: '决定由谁批准助手在本机上的操作。对所有任务立即生效。',
  },
  'settings.permissions.request_approval': {
    en: 'The agent reads the files of a task by itself. Before it runs a command, changes a file or opens a web page, it asks. You can allow the same thing for the rest of the task.',
    zh: '助手可自行读取任务中的文件。运行命令、更改文件或打开网页之前会先询问您。您也可以在该任务中一直允许相同的操作。',
  },
  'settings.permissions.auto_review': {
    en: 'A second model looks at each step, approves what is safe and asks you about the rest. It can be wrong.',
    zh: '另一个模型会检查每一步，批准安全的操作，其余的询问您。它也可能出错。',
  },
  'settings.permissions.full_access': {
    en: 'The agent does everything that you could do on this computer, without asking: run programs, change files anywhere, send data to the web. Mistakes, and instructions hidden in files and web pages, can do harm. It still asks before it deletes many files at once.',
    zh: '助手可以执行您在本机上能做的任何操作而不再询问：运行程序、更改任意位置的文件、向网络发送数据。失误或隐藏在文件、网页中的指令都可能造成损害。一次删除大量文件前仍会询问。',
  },
  'settings.questionAutoSelect': {
    en: 'Go on when I do not answer',
    zh: '我未回答时自动继续',
  },
  'settings.questionAutoSelect.text': {
    en: 'A question of the agent waits one minute, then it takes the answer that it recommends. Permissions always wait for you.',
    zh: '助手的问题等待一分钟后，将采用它推荐的答案。权限请求始终等待您确认。',
  },
  'settings.permissions.fallback': {
    en: 'You chose “{mode}”, which is not available at the moment. Until it is, the agent asks you.',
    zh: '您选择了“{mode}”，但目前不可用。在此期间，助手会先询问您。',
  },

  'settings.keyboard': { en: 'Keyboard', zh: '键盘' },
  'settings.keyboard.anywhere': { en: 'Anywhere', zh: '任意位置' },
  'settings.keyboard.writing': { en: 'While writing', zh: '输入消息时' },
  'settings.keyboard.send': { en: 'Send the message', zh: '发送消息' },
  'settings.keyboard.newLine': { en: 'New line', zh: '换行' },
  'settings.keyboard.read': { en: 'Go through the conversation', zh: '翻看对话' },
  'settings.keyboard.asked': { en: 'When the agent asks', zh: '助手询问时' },
  'settings.keyboard.tasks': { en: 'In the list of tasks', zh: '任务列表中' },
  'settings.keyboard.move': { en: 'Go through the list', zh: '在列表中移动' },
  'settings.keyboard.open': { en: 'Open', zh: '打开' },
  'settings.keyboard.rename': { en: 'Rename', zh: '重命名' },
  'settings.keyboard.reorder': { en: 'Move up or down', zh: '上移或下移' },
  'settings.keyboard.delete': { en: 'Move to the trash', zh: '移到回收站' },

  'settings.network': { en: 'Network', zh: '网络' },
  'settings.proxy': { en: 'Proxy', zh: '代理' },
  'settings.proxy.text': {
    en: 'The way to the internet for everything but the agent’s own programs.',
    zh: '除助手运行的程序外，所有网络访问都使用此设置。',
  },
  'settings.proxy.system': { en: 'Same as the system', zh: '跟随系统' },
  'settings.proxy.direct': { en: 'No proxy', zh: '不使用代理' },
  'settings.proxy.manual': { en: 'Use this one', zh: '使用以下代理' },
  'settings.proxy.address': { en: 'Address', zh: '地址' },
  'settings.proxy.save': { en: 'Use it', zh: '使用' },
  'settings.proxy.saved': { en: 'The proxy is in use.', zh: '已开始使用该代理。' },
  'settings.proxy.empty': {
    en: 'Type the address of the proxy.',
    zh: '请输入代理地址。',
  },
  'settings.proxy.invalid_scheme': {
    en: 'Begin with http://, https://, socks5:// or socks5h://.',
    zh: '请以 http://、https://、socks5:// 或 socks5h:// 开头。',
  },
  'settings.proxy.invalid_format': {
    en: 'This is no address. It looks like http://proxy.example:8080.',
    zh: '地址格式不正确。示例：http://proxy.example:8080。',
  },
  'settings.proxy.missing_host': {
    en: 'The name of the proxy is missing.',
    zh: '缺少代理主机名。',
  },
  'settings.proxy.path_not_allowed': {
    en: 'Nothing may follow the port.',
    zh: '端口之后不能有其他内容。',
  },
  'settings.proxy.missing_port': {
    en: 'Add the port, as in http://proxy.example:8080.',
    zh: '请加上端口，例如 http://proxy.example:8080。',
  },
  'settings.proxy.invalid_port': {
    en: 'The port is a number from 1 to 65535.',
    zh: '端口为 1 到 65535 之间的数字。',
  },

  'settings.about': { en: 'About', zh: '关于' },
  'settings.about.version': { en: 'Version {version}', zh: '版本 {version}' },
  'settings.about.copyVersions': { en: 'Copy versions', zh: '复制版本信息' },
  'settings.about.data': { en: 'Your data', zh: '您的数据' },
  'settings.about.logs': { en: 'Logs', zh: '日志' },
  'settings.about.open': { en: 'Open', zh: '打开' },
  'settings.about.openData': { en: 'Open the folder with your data', zh: '打开数据文件夹' },
  'settings.about.openLogs': { en: 'Open the folder with the logs', zh: '打开日志文件夹' },
  'settings.about.folderFailed': {
    en: 'No program on this computer opens folders. Copy the path instead.',
    zh: '本机没有可打开文件夹的程序。请改为复制路径。',
  },
  'settings.about.licences': { en: 'Licences', zh: '许可证' },
  'settings.about.licences.text': {
    en: 'The work of others that this application uses',
    zh: '本应用所使用的他人作品',
  },
  'settings.about.show': { en: 'Show', zh: '查看' },
  'settings.sandbox.missing': {
    en: 'This version cannot run commands in a sandbox yet.',
    zh: '此版本尚不支持在沙箱中运行命令。',
  },
} satisfies Texts;
