import type { Texts } from '#shared/locale/texts.ts';

/** What pages show of tasks that run in the background. */
export const pageTexts = {
  'taskEnvironment.place': { en: 'Where the task runs', zh: '任务运行位置' },
  'taskEnvironment.local': { en: 'On this computer', zh: '在此电脑上' },
  'taskEnvironment.local.text': {
    en: 'Works with your files and asks before it changes anything.',
    zh: '可使用您的文件，更改前会先征求同意。',
  },
  'taskEnvironment.background': {
    en: 'In the background on this computer',
    zh: '在此电脑的后台',
  },
  'taskEnvironment.background.short': { en: 'In the background', zh: '后台' },
  'taskEnvironment.background.text': {
    en: 'Goes on when you close the window. It only sees the files that you attach.',
    zh: '关闭窗口后仍会继续，且只能看到您附加的文件。',
  },
  'taskEnvironment.server': { en: 'On {name}', zh: '在 {name} 上' },
  'taskEnvironment.computer.text': {
    en: 'Works with the files and models of that computer, which has to stay on.',
    zh: '使用该电脑上的文件和模型，任务期间该电脑需保持开机。',
  },
  'taskEnvironment.computer.closed': {
    en: 'Remote access is off on that computer. Switch it on there, under Settings, Phone.',
    zh: '该电脑已关闭远程访问，请在该电脑的“设置”“手机”中开启。',
  },
  'taskEnvironment.computerOff': { en: '{name} is off', zh: '{name} 未开机' },
  'taskEnvironment.computerOff.read': {
    en: '{name} is off. Turn it on to read this task.',
    zh: '{name} 未开机，请开启后查看此任务。',
  },
  'taskEnvironment.computerOff.continue': {
    en: '{name} is off. Turn it on to continue this task.',
    zh: '{name} 未开机，请开启后继续此任务。',
  },
  'taskEnvironment.notShared': {
    en: '{name} does not share this task any more. It was archived or deleted there, or remote access is off.',
    zh: '{name} 不再共享此任务：它可能已在该电脑上归档或删除，或者远程访问已关闭。',
  },
  'taskEnvironment.computerOff.file': {
    en: 'This file is on another computer that is off. Turn that on to open it.',
    zh: '此文件位于另一台未开机的电脑上，请先开启该电脑再打开。',
  },
  'backgroundTasks.file.gone': { en: 'This file no longer exists.', zh: '此文件已不存在。' },
  'backgroundTasks.file.tooLarge': {
    en: 'This file is too large to fetch. Open it on its computer.',
    zh: '此文件过大，无法获取，请在其所在的电脑上打开。',
  },
  'taskEnvironment.computerOff.change': {
    en: 'This task is on another computer that is off. Turn that on to change it.',
    zh: '此任务位于另一台未开机的电脑上，请先开启该电脑再进行更改。',
  },
  'taskEnvironment.obstacle.no-model': {
    en: 'Add a model first, and allow it for tasks in the background.',
    zh: '请先添加模型，并允许其用于后台任务。',
  },
  'taskEnvironment.obstacle.no-allowed-model': {
    en: 'None of your models may be used for tasks in the background yet.',
    zh: '您的模型尚未允许用于后台任务。',
  },
  'taskEnvironment.obstacle.no-sandbox': {
    en: 'This computer has no sandbox in which a task could run on its own. That needs Linux with the package “bubblewrap”.',
    zh: '此电脑没有可供任务独立运行的沙箱。该功能需要安装了“bubblewrap”软件包的 Linux 系统。',
  },
  'taskEnvironment.obstacle.not-offered': {
    en: 'Your edition or your organisation does not offer tasks in the background.',
    zh: '当前工作场景或您的组织不提供后台任务。',
  },
  'taskEnvironment.obstacle.service-unavailable': {
    en: 'The service for these tasks does not answer at the moment.',
    zh: '此类任务的服务目前没有响应。',
  },
  'taskEnvironment.models.failed': {
    en: 'The models for tasks in the background could not be read.',
    zh: '无法读取后台任务可用的模型。',
  },
  'taskEnvironment.addModel': { en: 'Add a model…', zh: '添加模型…' },
  'taskEnvironment.allowModel': { en: 'Allow {modelName}…', zh: '允许使用 {modelName}…' },
  'taskEnvironment.allowModel.title': {
    en: 'Allow {modelName} for tasks in the background?',
    zh: '允许将 {modelName} 用于后台任务？',
  },
  'taskEnvironment.allowModel.action': { en: 'Allow', zh: '允许' },
  'taskEnvironment.admission.title': {
    en: 'Your organisation has not admitted you to tasks in the background',
    zh: '您的组织尚未允许您使用后台任务',
  },
  'taskEnvironment.admission.text': {
    en: 'You can prepare your account on a page of your organisation, or run the task on this computer.',
    zh: '您可以在组织的页面上准备您的账号，或在此电脑上运行任务。',
  },
  'taskEnvironment.admission.open': { en: 'Open the page', zh: '打开页面' },
  'taskEnvironment.localExtension.cloudTitle': {
    en: 'The task needs skills, plugins or tools of this computer',
    zh: '任务需要此电脑上的技能、插件或工具',
  },
  'taskEnvironment.localExtension.description': {
    en: 'A task in the background does not have them. Run it on this computer, or remove them from your message.',
    zh: '后台任务无法使用它们。请在此电脑上运行任务，或从消息中移除它们。',
  },
  'taskEnvironment.localExtension.remoteTitle': {
    en: 'The task needs files, skills or tools of this computer',
    zh: '此任务需要使用此电脑上的文件、技能或工具',
  },
  'taskEnvironment.localExtension.remoteDescription': {
    en: '{name} cannot use them. Run the task on this computer, or remove them from your message.',
    zh: '{name} 无法使用它们。请在此电脑上运行任务，或从消息中移除它们。',
  },
  'taskEnvironment.localExtension.useLocal': { en: 'Run it here', zh: '在此运行' },

  'cloudConversation.proxyUnavailable': {
    en: 'The proxy server does not answer. Check the network settings.',
    zh: '代理服务器没有响应，请检查网络设置。',
  },
  'cloudConversation.taskConnectionUnavailable': {
    en: 'The task cannot be reached at the moment. It goes on by itself.',
    zh: '暂时无法连接到任务，任务会自行继续。',
  },
  'cloudConversation.taskIdentityUnavailable': {
    en: 'Sign in again to see this task.',
    zh: '请重新登录以查看此任务。',
  },
  'cloudConversation.forbidden': {
    en: 'This task belongs to another account.',
    zh: '此任务属于其他账号。',
  },
  'cloudConversation.notFound': {
    en: 'This task was deleted or archived.',
    zh: '此任务已被删除或归档。',
  },
  'cloudConversation.unavailable': {
    en: 'That did not work. Try again in a moment.',
    zh: '操作未成功，请稍后重试。',
  },
  'cloudConversation.interrupted': {
    en: 'The task was interrupted, for example by a restart of the computer. Send a message to go on.',
    zh: '任务已中断，可能是因为电脑重新启动。发送消息即可继续。',
  },
  'cloudConversation.busy': {
    en: 'The task is still busy with this. Try again in a moment.',
    zh: '任务仍在处理中，请稍后重试。',
  },
  'cloudConversation.noModel': {
    en: 'No model can work on this at the moment. Check the models in the settings.',
    zh: '目前没有可用的模型，请检查模型设置。',
  },
  'cloudConversation.modelUnavailable': {
    en: 'The model of this task is no longer available. Choose another one in the message box, and send the message again.',
    zh: '此任务的模型已不可用。请在消息框中选择其他模型，然后重新发送消息。',
  },
  'cloudConversation.storageFull': {
    en: 'The disk is full. Free some space and try again.',
    zh: '磁盘已满，请释放空间后重试。',
  },
  'cloudConversation.tooManyAnnotations': {
    en: 'You can mark 10 places at most in one message. Remove some, and send them later.',
    zh: '一条消息最多可标注 10 处，请移除部分标注并稍后发送。',
  },
  'cloudConversation.waiting': {
    en: 'The message will be delivered as soon as the service answers.',
    zh: '服务恢复响应后会立即送达消息。',
  },
  'cloudConversation.reconnecting': {
    en: 'Connecting again. The task goes on meanwhile.',
    zh: '正在重新连接，任务仍在继续。',
  },

  'cloudAttachments.countLimit': {
    en: 'A message can have {max} files at most.',
    zh: '一条消息最多可附加 {max} 个文件。',
  },
  'cloudAttachments.invalidName': {
    en: 'The name of a file has characters that are not allowed. Rename the file.',
    zh: '文件名含有不允许的字符，请重命名文件。',
  },
  'cloudAttachments.notRegularFile': {
    en: 'Only files can be attached, no folders or devices.',
    zh: '只能附加文件，不能附加文件夹或设备。',
  },
  'cloudAttachments.symlink': {
    en: 'Links cannot be attached. Choose the file itself.',
    zh: '无法附加链接，请选择文件本身。',
  },
  'cloudAttachments.emptyFile': { en: 'An attached file is empty.', zh: '附加的文件为空。' },
  'cloudAttachments.sizeLimit': {
    en: 'A file is too large. The limit is 512 MB.',
    zh: '文件过大，上限为 512 MB。',
  },
  'cloudAttachments.fileChanged': {
    en: 'A file has changed while it was being read. Attach it again.',
    zh: '文件在读取时发生了变化，请重新附加。',
  },
  'cloudAttachments.fileUnavailable': {
    en: 'An attached file no longer exists. Attach it again.',
    zh: '附加的文件已不存在，请重新附加。',
  },
  'cloudAttachments.accessDenied': {
    en: 'A file cannot be read. Check its permissions.',
    zh: '无法读取文件，请检查其权限。',
  },
  'cloudAttachments.authRequired': {
    en: 'Sign in again to attach files.',
    zh: '请重新登录以附加文件。',
  },
  'cloudAttachments.selectionFailed': {
    en: 'The files could not be attached. Try again.',
    zh: '无法附加文件，请重试。',
  },
  'cloudAttachments.uploading': {
    en: 'Attaching {name}: {percent}%',
    zh: '正在附加 {name}：{percent}%',
  },

  'backgroundTasks.files': { en: 'Files of this task', zh: '此任务的文件' },
  'backgroundTasks.files.none': { en: 'No files yet', zh: '暂无文件' },
  'backgroundTasks.files.none.text': {
    en: 'What the task makes will be listed here.',
    zh: '任务生成的文件会列在这里。',
  },
  'backgroundTasks.files.openOutside': {
    en: 'Open {name} with its program',
    zh: '用关联程序打开 {name}',
  },
  'backgroundTasks.files.save': { en: 'Save {name} as…', zh: '将 {name} 另存为…' },
  'backgroundTasks.file.saved': { en: 'Saved as {path}', zh: '已保存为 {path}' },
  'backgroundTasks.signedOut': {
    en: 'Tasks in the background are not available at the moment',
    zh: '后台任务目前不可用',
  },
  'backgroundTasks.delete': { en: 'Delete', zh: '删除' },
  'backgroundTasks.delete.title': { en: 'Delete the task “{name}”?', zh: '删除任务“{name}”？' },
  'backgroundTasks.delete.text': {
    en: 'It stops, and its conversation and files are deleted. This cannot be undone.',
    zh: '任务会停止，其对话和文件将被删除，且无法撤销。',
  },
  'backgroundTasks.deleteGroup': { en: 'Delete all runs', zh: '删除所有运行记录' },
  'backgroundTasks.deleteGroup.title': {
    en: 'Delete all runs of “{name}”?',
    zh: '删除“{name}”的所有运行记录？',
  },
  'backgroundTasks.undelivered': {
    en: 'A task in the background could not be started',
    zh: '有一个后台任务未能启动',
  },
  'backgroundTasks.undelivered.message': {
    en: 'A message to a task in the background was not delivered',
    zh: '有一条发给后台任务的消息未能送达',
  },
  'backgroundTasks.undelivered.restore': { en: 'Edit the message', zh: '编辑消息' },
  'backgroundTasks.undelivered.discard': { en: 'Discard', zh: '丢弃' },
  'backgroundTasks.notice.UNSUPPORTED_CONTENT': {
    en: 'A part of the answer cannot be shown here.',
    zh: '回答中有一部分无法在此显示。',
  },
  'backgroundTasks.notice.UNSUPPORTED_INTERACTION': {
    en: 'The task asks for something that cannot be answered here. Stop it if it does not go on.',
    zh: '任务提出了无法在此回应的请求。如果它没有继续，请停止任务。',
  },
  'backgroundTasks.notice.UNCONFIRMED_TURN': {
    en: 'It is not certain that this message has arrived.',
    zh: '无法确定此消息是否已送达。',
  },
} satisfies Texts;
