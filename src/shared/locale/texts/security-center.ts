import type { Texts } from '../texts.ts';

/** Texts of the protections for secrets and deletions, and of their records. */
export const securityCenterTexts = {
  'securityCenter.deletion.confirm': {
    en: 'Move these items to the trash',
    zh: '将这些项目移到回收站',
  },
  'securityCenter.deletion.permanent': {
    en: 'Delete {count} or more files permanently',
    zh: '永久删除至少 {count} 个文件',
  },
  'securityCenter.check.message_send': {
    en: 'This message seems to contain a secret',
    zh: '这条消息似乎包含机密',
  },
  'securityCenter.check.tool_result': {
    en: 'The agent has come across a secret',
    zh: '助手遇到了机密信息',
  },
  'securityCenter.check.text': {
    en: 'If you protect it, the model sees only a placeholder. Commands, files and connectors still get the real value.',
    zh: '保护后，模型只会看到占位符；命令、文件和连接器仍会获得真实内容。',
  },
  'securityCenter.check.unprotectable': {
    en: 'Your organisation does not allow a placeholder for this kind of data.',
    zh: '您的组织不允许对此类数据使用占位符。',
  },
  'securityCenter.check.unchecked': { en: 'Could not check for secrets', zh: '无法检测机密' },
  'securityCenter.check.unchecked.text': {
    en: 'Continue only if this content holds no passwords or keys.',
    zh: '请仅在确认内容不含密码或密钥时继续。',
  },
  'securityCenter.check.message_send.protect': { en: 'Protect and send', zh: '保护并发送' },
  'securityCenter.check.message_send.plain': { en: 'Send as it is', zh: '按原样发送' },
  'securityCenter.check.message_send.refuse': { en: 'Don’t send', zh: '不发送' },
  'securityCenter.check.tool_result.protect': { en: 'Protect and continue', zh: '保护并继续' },
  'securityCenter.check.tool_result.plain': { en: 'Show it to the model', zh: '向模型显示' },
  'securityCenter.check.tool_result.refuse': { en: 'Withhold', zh: '不提供' },
  'securityCenter.check.cancelled': { en: 'The message was not sent.', zh: '消息未发送。' },
  'securityCenter.check.denied': {
    en: 'Your organisation does not allow sending some of the data in this message. Remove it and try again.',
    zh: '您的组织不允许发送这条消息中的部分数据。请删除后重试。',
  },
  'securityCenter.check.storageUnavailable': {
    en: 'This task’s protected secrets could not be read or saved. Unlock your system’s password store and try again.',
    zh: '无法读取或保存此任务受保护的机密。请解锁系统的密码存储后重试。',
  },
  'securityCenter.secret.placeholder': { en: 'Protected secret', zh: '受保护的机密' },
  'securityCenter.secret.show': { en: 'Show secrets', zh: '显示机密' },
  'securityCenter.secret.hide': { en: 'Hide secrets', zh: '隐藏机密' },
  'securityCenter.secret.unavailable': {
    en: 'The secrets of this message are no longer available.',
    zh: '这条消息中的机密已不可用。',
  },
  'securityCenter.legacy.title': {
    en: 'Earlier sandbox (virtual machine)',
    zh: '旧版沙箱（虚拟机）',
  },
  'hostRuntimes.title': { en: 'Python and Node.js', zh: 'Python 和 Node.js' },
  'hostRuntimes.preparing': { en: 'Setting up…', zh: '正在准备…' },
  'hostRuntimes.ready': { en: 'Ready for the agent to use.', zh: '已就绪，可供助手使用。' },
  'hostRuntimes.failed': {
    en: 'They could not be set up, so some skills may not work. Check your connection, or install them yourself.',
    zh: '准备失败，部分技能可能无法使用。请检查网络连接，或自行安装。',
  },
  'hostRuntimes.retry': { en: 'Try again', zh: '重试' },
  'vm.title': { en: 'Run commands in a virtual machine', zh: '在虚拟机中运行命令' },
  'vm.startError.title': { en: 'The virtual machine could not start', zh: '虚拟机无法启动' },
  'vm.startError.arch_mismatch': {
    en: 'This version of the app was made for another processor. Install the version for your computer.',
    zh: '此应用版本适用于其他处理器。请安装适合您电脑的版本。',
  },
  'vm.startError.hyperv_missing': {
    en: 'Hyper-V is off. Turn it on in Windows Features and restart your computer.',
    zh: 'Hyper-V 未开启。请在“Windows 功能”中开启后重启电脑。',
  },
  'vm.startError.insufficient_disk_space': {
    en: 'There is not enough disk space. Free some up and try again.',
    zh: '磁盘空间不足。请释放空间后重试。',
  },
  'vm.startError.insufficient_memory': {
    en: 'There is not enough free memory. Close some apps and try again.',
    zh: '可用内存不足。请关闭部分应用后重试。',
  },
  'vm.startError.vm_start_failed': {
    en: 'Restart the app, or switch the virtual machine off in Settings, Security.',
    zh: '请重启应用，或在“设置”的“安全”中关闭虚拟机。',
  },
  'vm.saved': { en: 'The setting is saved.', zh: '设置已保存。' },
  'vm.saveFailed': { en: 'The setting could not be changed.', zh: '无法更改此设置。' },
  'vm.prerequisites.title': {
    en: 'The virtual machine needs setting up',
    zh: '虚拟机需要先完成设置',
  },
  'vm.prerequisites.hyperv.on': { en: 'Hyper-V is on', zh: 'Hyper-V 已开启' },
  'vm.prerequisites.hyperv.off': { en: 'Hyper-V is off', zh: 'Hyper-V 未开启' },
  'vm.prerequisites.service.on': { en: 'The service is installed', zh: '服务已安装' },
  'vm.prerequisites.service.off': { en: 'The service is not installed', zh: '服务未安装' },

  'securityCenter.overview.protections': { en: 'Protections in 30 days', zh: '近 30 天保护次数' },
  'securityCenter.overview.approvals': {
    en: 'Automatic reviews in 30 days',
    zh: '近 30 天自动审批次数',
  },
  'securityCenter.overview.days': { en: 'Days protected', zh: '已保护天数' },
  'securityCenter.settings.title': { en: 'Secrets and files', zh: '机密与文件' },
  'securityCenter.settings.detection.title': {
    en: 'Look for passwords and keys',
    zh: '检测密码和密钥',
  },
  'securityCenter.settings.detection.text': {
    en: 'Asks before a password or key in a message or a file reaches the model.',
    zh: '消息或文件中的密码、密钥发送给模型之前先询问您。',
  },
  'securityCenter.settings.fileDelete.title': {
    en: 'Delete only to the trash',
    zh: '仅删除到回收站',
  },
  'securityCenter.settings.fileDelete.text': {
    en: 'The agent moves files to your computer’s trash, from where you can restore them.',
    zh: '助手会把文件移到电脑的系统回收站，您可以随时恢复。',
  },
  'securityCenter.settings.bulkDelete.title': {
    en: 'Ask before large deletions',
    zh: '批量删除前询问',
  },
  'securityCenter.settings.bulkDelete.text': {
    en: 'Applies in every permission mode.',
    zh: '适用于所有权限模式。',
  },
  'securityCenter.settings.bulkDelete.threshold': {
    en: 'Ask above this many files and folders',
    zh: '文件和文件夹超过此数量时询问',
  },
  'securityCenter.settings.bulkDelete.managed': {
    en: 'Your organisation has set this number.',
    zh: '此数量由您的组织设定。',
  },
  'securityCenter.settings.bulkDelete.invalidThreshold': {
    en: 'Enter a whole number from 1 to 50,000.',
    zh: '请输入 1 到 50000 之间的整数。',
  },
  'securityCenter.records.title': { en: 'History', zh: '记录' },
  'securityCenter.records.protections': { en: 'Protections', zh: '保护记录' },
  'securityCenter.records.approvals': { en: 'Approvals', zh: '审批记录' },
  'securityCenter.records.empty': { en: 'Nothing has been recorded here.', zh: '暂无记录。' },
  'securityCenter.records.risk': { en: 'Risk', zh: '风险' },
  'securityCenter.records.risk.all': { en: 'Any risk', zh: '全部风险' },
  'securityCenter.records.risk.low': { en: 'Low risk', zh: '低风险' },
  'securityCenter.records.risk.medium': { en: 'Medium risk', zh: '中风险' },
  'securityCenter.records.risk.high': { en: 'High risk', zh: '高风险' },
  'securityCenter.records.category': { en: 'Kind', zh: '类型' },
  'securityCenter.records.category.all': { en: 'Secrets and files', zh: '机密与文件' },
  'securityCenter.records.category.sensitive_data': { en: 'Secrets', zh: '机密' },
  'securityCenter.records.category.local_file': { en: 'Files', zh: '文件' },
  'securityCenter.secretKind.api-key': { en: 'API key', zh: 'API 密钥' },
  'securityCenter.secretKind.cloud-access-key': { en: 'Cloud access key', zh: '云服务访问密钥' },
  'securityCenter.secretKind.access-token': { en: 'Access token', zh: '访问令牌' },
  'securityCenter.secretKind.web-token': { en: 'Sign-in token', zh: '登录令牌' },
  'securityCenter.secretKind.bearer-token': { en: 'Authorisation token', zh: '授权令牌' },
  'securityCenter.secretKind.private-key': { en: 'Private key', zh: '私钥' },
  'securityCenter.secretKind.url-password': { en: 'Password in an address', zh: '网址中的密码' },
  'securityCenter.secretKind.password': { en: 'Password', zh: '密码' },
  'securityCenter.records.newer': { en: 'Newer', zh: '较新' },
  'securityCenter.records.older': { en: 'Older', zh: '较早' },
  'securityCenter.records.user.allow': { en: 'You approved', zh: '您已批准' },
  'securityCenter.records.user.deny': { en: 'You denied', zh: '您已拒绝' },
  'securityCenter.records.automatic.allow': { en: 'Approved automatically', zh: '已自动批准' },
  'securityCenter.records.automatic.deny': { en: 'Denied automatically', zh: '已自动拒绝' },
  'securityCenter.records.protected': {
    en: 'Kept a secret from the model',
    zh: '已对模型隐藏机密',
  },
  'securityCenter.records.trashed': { en: 'Moved files to the trash', zh: '已将文件移到回收站' },
  'securityCenter.records.blocked.chat_send': { en: 'Stopped a message', zh: '已拦截消息' },
  'securityCenter.records.blocked.tool_result': { en: 'Withheld a result', zh: '已拦截结果' },
  'securityCenter.records.blocked.shell': {
    en: 'Stopped a permanent deletion',
    zh: '已阻止永久删除',
  },
  'securityCenter.records.blocked.safe_delete': { en: 'Stopped a deletion', zh: '已阻止删除' },
} as const satisfies Texts;
