import type { Texts } from '../texts.ts';

/** Texts that every page uses. */
export const pagesTexts = {
  'notification.toastRegionLabel': { en: 'Notifications', zh: '通知' },
  'design.copy': { en: 'Copy', zh: '复制' },
  'design.copied': { en: 'Copied', zh: '已复制' },
  'design.loading': { en: 'Loading', zh: '加载中' },
  'design.pageStopped': {
    en: 'A page was stopped because it kept the window busy.',
    zh: '一个页面使窗口无法响应，已被停止。',
  },
  'design.discard': { en: 'Discard what you entered?', zh: '放弃已填写的内容？' },
  'design.discard.confirm': { en: 'Discard', zh: '放弃' },
  'design.discard.cancel': { en: 'Keep editing', zh: '继续编辑' },

  'markdown.copyCode': { en: 'Copy code', zh: '复制代码' },
  'markdown.wrapLines': { en: 'Wrap long lines', zh: '自动换行' },
  'markdown.diagram': { en: 'Diagram', zh: '图表' },
  'markdown.showDiagram': { en: 'Show diagram', zh: '显示图表' },
  'markdown.showSource': { en: 'Show source', zh: '显示源码' },
  'markdown.showImage': { en: 'Show image: {name}', zh: '显示图片：{name}' },
  'markdown.otherAddress': {
    en: 'This link goes to a different address than it shows',
    zh: '此链接的实际地址与显示的不同',
  },
  'markdown.localAddress': {
    en: 'This link goes to a program on this computer',
    zh: '此链接指向本机上的程序',
  },
  'markdown.openAddress': { en: 'Open anyway', zh: '仍要打开' },

  'failure.unknown': {
    en: 'Something went wrong. Try again, and restart the application if the problem continues.',
    zh: '操作未成功。请重试；如果仍然失败，请重启应用。',
  },
  'failure.misleadingName': {
    en: 'A name in this package holds invisible characters or quotation marks, so it could pass for something else. Nothing was installed. Ask its author to change the name.',
    zh: '此安装包中的某个名称含有不可见字符或引号，可能冒充其他内容，因此未安装。请联系作者修改名称。',
  },
  'failure.unreachable': {
    en: 'The service is not responding. Check your network and try again.',
    zh: '服务没有响应。请检查网络后重试。',
  },
  'failure.signedOut': {
    en: 'You are signed out. Sign in to continue.',
    zh: '您已退出登录。请登录后继续。',
  },
  'failure.identityChanged': {
    en: 'You switched accounts. Try again with the current account.',
    zh: '账号已切换。请在当前账号下重新操作。',
  },
  'failure.signInRecovering': {
    en: 'Renewing your session. Try again in a moment.',
    zh: '正在恢复登录状态。请稍后重试。',
  },
  'failure.addressRefused': { en: 'Can’t open this link.', zh: '无法打开此链接。' },
  'failure.dataDamaged': {
    en: 'Some of your data is damaged. Restart the application to repair it.',
    zh: '部分已存储的数据已损坏。请重启应用，系统会尽量修复。',
  },
  'failure.diskFull': {
    en: 'The disk is full. Free up some space and try again.',
    zh: '磁盘空间已满。请释放一些空间后重试。',
  },
  'secrets.inFile': {
    en: 'The application cannot use this system’s keyring. It encrypts your passwords with a key in a file that only you can read. Those that it has encrypted with the keyring wait until it may use that again.',
    zh: '本应用无法使用系统密钥环，因此使用保存在文件中的密钥加密您的密码，该文件只有您能读取。此前用密钥环加密的密码需待密钥环可用后才能使用。',
  },
  'failure.folderForbidden': {
    en: 'The application has no permission for the folder {folder}. Change the folder’s permissions, then try again.',
    zh: '应用没有权限使用文件夹 {folder}。请修改此文件夹的权限，然后重试。',
  },
  'failure.modelMissing': {
    en: 'This model is not available. Choose another one, or check the models in the settings.',
    zh: '此模型不可用。请选择其他模型，或在设置中检查模型。',
  },
  'failure.modelOfOtherEngine': {
    en: 'This task cannot change to this model. Choose another one, or start a new task.',
    zh: '此任务无法切换到该模型。请选择其他模型，或新建任务。',
  },
  'failure.modelLocked': {
    en: 'This task runs on the model on this computer and cannot change. Start a new task to use another model.',
    zh: '此任务使用本机模型，无法切换。如需使用其他模型，请新建任务。',
  },
  'failure.modelAddressInvalid': {
    en: 'The model address is invalid: ROZEDEV_SERVER_ENDPOINT must start with https:// and have no path. Correct it in .zevudazevud/.env in your home folder, then try again.',
    zh: '模型地址有误：ROZEDEV_SERVER_ENDPOINT 必须以 https:// 开头，且不含路径。请在主目录下的 .zevudazevud/.env 文件中更正，然后重试。',
  },
  'failure.folderUnavailable': {
    en: 'Can’t access this folder. Check that it still exists, or choose another one.',
    zh: '无法使用此文件夹。请确认它仍然存在，或选择其他文件夹。',
  },
  'failure.taskFolderUnavailable': {
    en: 'Can’t access the default task folder. Choose another one in Settings.',
    zh: '无法访问默认任务文件夹。请在设置中选择其他文件夹。',
  },
  'failure.taskInTrash': {
    en: 'This task is in the trash. Restore it to continue.',
    zh: '此任务在回收站中。请先恢复再继续。',
  },
  'failure.dataMoving': {
    en: 'Your data is being moved. Try again when the move has finished.',
    zh: '正在迁移您的数据。请在完成后重试。',
  },
  'failure.noForkPoint': {
    en: 'Can’t continue from this response because it no longer exists. Choose another one.',
    zh: '此回答已不存在，无法从这里继续。请选择其他回答。',
  },
  'failure.notApproved': {
    en: 'Your organisation does not allow this.',
    zh: '您的组织不允许此操作。',
  },
  'failure.approvalUnreachable': {
    en: 'This needs your organisation’s approval, but the approval service is not responding. Try again later.',
    zh: '此操作需要您的组织批准，但审批服务没有响应。请稍后重试。',
  },
  'failure.disconnected': {
    en: 'The application has closed. Restart it to continue.',
    zh: '应用已关闭。请重新启动后继续。',
  },
} satisfies Texts;
