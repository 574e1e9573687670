import type { Texts } from '#shared/locale/texts.ts';

/** The settings page. */
export const pageTexts = {
  'phone.title': { en: 'Phone', zh: '手机' },
  'phone.keywords': {
    en: 'mobile remote access device pair QR code other computer laptop sync',
    zh: '移动 远程访问 设备 配对 二维码 其他电脑 笔记本 同步',
  },
  'phone.text': {
    en: 'Read your tasks on your phone or another computer, answer the agent and send it new messages.',
    zh: '在手机或其他电脑上查看任务、回答助手的问题并发送新消息。',
  },
  'phone.access': { en: 'Remote access', zh: '远程访问' },
  'phone.access.text': {
    en: 'Your phones and your assistant can work with the tasks on this computer. Computers on which this is switched on share their tasks.',
    zh: '您的手机和助理可以使用这台电脑上的任务。开启此项的电脑之间会共享任务。',
  },
  'phone.access.managed': {
    en: 'Your organisation does not allow remote access.',
    zh: '您的组织不允许远程访问。',
  },
  'phone.unavailable.unsupported': {
    en: 'Remote access is not available here.',
    zh: '此处不支持远程访问。',
  },
  'phone.unavailable.not-offered': {
    en: 'Remote access is not available for this account.',
    zh: '此账号不支持远程访问。',
  },
  'phone.unavailable.start-failed': {
    en: 'Remote access could not start. Switch it off and on again.',
    zh: '远程访问无法启动，请关闭后重新开启。',
  },
  'phone.address': { en: 'Address for your phone', zh: '供手机访问的地址' },
  'phone.address.text': {
    en: 'An https address that leads to {local} on this computer, for example through your VPN. Nothing else on this computer is reachable through it.',
    zh: '指向本机 {local} 的 https 地址，例如通过您的 VPN。该地址无法访问这台电脑上的其他内容。',
  },
  'phone.address.guide': { en: 'How to get such an address', zh: '如何获取这样的地址' },
  'phone.address.copy': { en: 'Copy the local address', zh: '复制本机地址' },
  'phone.address.malformed': {
    en: 'Enter an https address without a path, such as https://desk.example.org.',
    zh: '请输入不带路径的 https 地址，例如 https://desk.example.org。',
  },
  'phone.address.here': { en: 'This address leads here.', zh: '此地址可以访问这台电脑。' },
  'phone.address.elsewhere': {
    en: 'Something else answers at this address. It has to lead to {local}.',
    zh: '此地址由其他服务响应，它需要指向 {local}。',
  },
  'phone.address.unknown': {
    en: 'This address was not found. Check its spelling, and whether your VPN is on.',
    zh: '找不到此地址。请检查拼写，并确认 VPN 已开启。',
  },
  'phone.address.untrusted': {
    en: 'The certificate of this address is not valid, so your phone may refuse to open it.',
    zh: '此地址的证书无效，手机可能会拒绝打开。',
  },
  'phone.address.silent': {
    en: 'Nothing answers at this address. Check that your VPN or reverse proxy is running and leads to {local}.',
    zh: '此地址没有响应。请确认 VPN 或反向代理正在运行，并指向 {local}。',
  },
  'phone.address.check': { en: 'Check again', zh: '重新检查' },
  'phone.address.save': { en: 'Save', zh: '保存' },
  'phone.connect': { en: 'Connect a phone', zh: '连接手机' },
  'phone.pair.text': {
    en: 'Scan this code with the camera of your phone. It works once, for two minutes.',
    zh: '请用手机相机扫描此二维码。它只能使用一次，两分钟内有效。',
  },
  'phone.pair.code': { en: 'QR code for your phone', zh: '供手机扫描的二维码' },
  'phone.pair.link': { en: 'Or open this link there:', zh: '或在手机上打开此链接：' },
  'phone.pair.copy': { en: 'Copy the link', zh: '复制链接' },
  'phone.pair.ask': { en: 'Allow this phone?', zh: '允许这部手机吗？' },
  'phone.pair.ask.text': {
    en: '{name} has scanned the code. Only allow it if your phone shows {digits}. It will be able to read your tasks, and to send and approve in your name.',
    zh: '{name} 已扫描二维码。仅当您的手机显示 {digits} 时才允许。允许后，它可以查看您的任务，并以您的名义发送消息和批准操作。',
  },
  'phone.pair.allow': { en: 'Allow', zh: '允许' },
  'phone.pair.refuse': { en: 'Don’t allow', zh: '不允许' },
  'phone.pair.expired': {
    en: 'The code has expired. Ask for a new one.',
    zh: '二维码已过期，请重新获取。',
  },
  'phone.pair.renew': { en: 'New code', zh: '新二维码' },
  'phone.pair.done': { en: '{name} is connected', zh: '{name} 已连接' },
  'phone.devices': { en: 'Your devices', zh: '您的设备' },
  'phone.device.phone': { en: 'Phone', zh: '手机' },
  'phone.device.computer': { en: 'Computer', zh: '电脑' },
  'phone.device.own': { en: 'This computer', zh: '本机' },
  'phone.device.online': { en: '{kind}, connected', zh: '{kind}，已连接' },
  'phone.device.lastSeen': { en: '{kind}, last connected: {time}', zh: '{kind}，上次连接：{time}' },
  'phone.device.never': { en: '{kind}, not connected yet', zh: '{kind}，尚未连接' },
  'phone.device.rename': { en: 'Rename “{name}”', zh: '重命名“{name}”' },
  'phone.device.rename.action': { en: 'Rename', zh: '重命名' },
  'phone.device.name': { en: 'Name', zh: '名称' },
  'phone.device.remove': { en: 'Remove “{name}”', zh: '移除“{name}”' },
  'phone.device.remove.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'phone.device.remove.phone': {
    en: 'Its access ends at once. To use it again, scan a new code.',
    zh: '其访问权限将立即终止。如需再次使用，请扫描新的二维码。',
  },
  'phone.device.remove.computer': {
    en: 'Its access ends at once. It returns when you next sign in there.',
    zh: '其访问权限将立即终止。下次在该电脑上登录后会重新出现。',
  },
  'phone.device.remove.action': { en: 'Remove', zh: '移除' },
} satisfies Texts;

/** The page on the phone, and the message about its access, which the local back end serves. */
export const mainTexts = {
  'phoneAccess.granted': { en: 'A phone is connected: {name}', zh: '已连接手机：{name}' },
  'phoneAccess.granted.text': {
    en: 'It can read your tasks and work with them. If that was not you, remove it.',
    zh: '它可以查看并操作您的任务。如果不是您本人操作，请将其移除。',
  },
  'phoneAccess.devices': { en: 'Your devices', zh: '您的设备' },
  'phonePage.tasks': { en: 'Tasks', zh: '任务' },
  'phonePage.allTasks': { en: 'All tasks', zh: '所有任务' },
  'phonePage.noTasks': { en: 'There are no tasks yet.', zh: '还没有任务。' },
  'phonePage.newTask': { en: 'New task', zh: '新任务' },
  'phonePage.computer': { en: 'Computer', zh: '电脑' },
  'phonePage.accessOff': {
    en: 'Remote access is off on this computer. Switch it on there, under Settings, Phone.',
    zh: '这台电脑的远程访问已关闭。请在该电脑的“设置 → 手机”中开启。',
  },
  'phonePage.untitled': { en: 'Untitled', zh: '无标题' },
  'phonePage.idle': { en: 'Done', zh: '已完成' },
  'phonePage.running': { en: 'Working', zh: '进行中' },
  'phonePage.action_required': { en: 'Waits for you', zh: '等待您处理' },
  'phonePage.error': { en: 'Failed', zh: '失败' },
  'phonePage.stopped': { en: 'Stopped', zh: '已停止' },
  'phonePage.interrupted': {
    en: 'Interrupted, because the application was closed. Send a message to continue.',
    zh: '应用已关闭，任务中断。发送消息即可继续。',
  },
  'phonePage.computerOff': { en: 'Computer is off', zh: '电脑已关闭' },
  'phonePage.background': { en: 'In the background', zh: '后台' },
  'phonePage.message': { en: 'Message', zh: '消息' },
  'phonePage.send': { en: 'Send', zh: '发送' },
  'phonePage.stop': { en: 'Stop', zh: '停止' },
  'phonePage.conversation': { en: 'Conversation', zh: '对话' },
  'phonePage.you': { en: 'You', zh: '您' },
  'phonePage.file': { en: 'File', zh: '文件' },
  'phonePage.form': {
    en: 'The agent has a form for you. Open this task on your computer to fill it in.',
    zh: '助手为您准备了一份表单，请在电脑上打开此任务填写。',
  },
  'phonePage.fetchingFile': {
    en: 'Your computer is sending the file…',
    zh: '您的电脑正在发送文件…',
  },
  'phonePage.fileGone': { en: 'This file no longer exists.', zh: '此文件已不存在。' },
  'phonePage.fileTooLarge': {
    en: 'This file is too large. Open it on your computer.',
    zh: '此文件过大，请在电脑上打开。',
  },
  'phonePage.approval': { en: 'The agent asks for your approval', zh: '助手请求您批准' },
  'phonePage.question': { en: 'The agent asks you', zh: '助手向您提问' },
  'phonePage.allow': { en: 'Approve', zh: '允许' },
  'phonePage.allowForTask': { en: 'Approve for this task', zh: '在此任务中允许' },
  'phonePage.refuse': { en: 'Deny', zh: '拒绝' },
  'phonePage.answer': { en: 'Answer', zh: '回答' },
  'phonePage.ownAnswer': { en: 'Your own answer', zh: '您自己的回答' },
  'phonePage.onComputer': {
    en: 'Answer this on your computer.',
    zh: '请在电脑上处理此请求。',
  },
  'phonePage.colon': { en: ': ', zh: '：' },
  'phonePage.useTool': { en: 'Use a tool', zh: '使用工具' },
  'phonePage.pair': {
    en: 'This phone is not connected. On your computer, open Settings, Phone, and scan the code there.',
    zh: '这部手机尚未连接。请在电脑上打开“设置 → 手机”，并扫描其中的二维码。',
  },
  'phonePage.allowOnComputer': {
    en: 'Allow this phone on your computer, which has to show {digits}.',
    zh: '请在电脑上允许这部手机。电脑上应显示 {digits}。',
  },
  'phonePage.codeExpired': {
    en: 'This code has expired or was used before. Ask your computer for a new one.',
    zh: '此二维码已过期或已被使用，请在电脑上重新获取。',
  },
  'phonePage.reconnecting': { en: 'Reconnecting…', zh: '正在重新连接…' },
  'phonePage.unreachable': {
    en: 'This task cannot be reached at the moment. If it belongs to another line of work, open that on the computer.',
    zh: '暂时无法访问此任务。如果它属于其他工作场景，请在电脑上打开该场景。',
  },
  'phonePage.queued': { en: 'Waiting', zh: '等待中' },
  'phonePage.offline': {
    en: 'Your computer is not connected. Trying again…',
    zh: '您的电脑未连接，正在重试…',
  },
  'phonePage.away': {
    en: 'Your computer is still not connected. Try again later.',
    zh: '您的电脑仍未连接，请稍后重试。',
  },
  'phonePage.busy': {
    en: 'The agent is still working. Wait until it is done, or stop it.',
    zh: '助手仍在工作，请等待其完成或先停止。',
  },
  'phonePage.closed': {
    en: 'This request has been answered already.',
    zh: '此请求已被处理。',
  },
  'phonePage.feedback.description': {
    en: 'What went well, or what went wrong?',
    zh: '哪些地方做得好，或者出了什么问题？',
  },
  'phonePage.feedback.log': {
    en: 'Also send diagnostic data of your computer',
    zh: '同时发送电脑的诊断数据',
  },
  'phonePage.feedback.staysThere': {
    en: 'This is only saved on your computer, because no recipient is set up. You can pass it on yourself.',
    zh: '尚未设置接收方，因此内容只会保存在您的电脑上。您可以自行转发给他人。',
  },
  'phonePage.feedback.send': { en: 'Submit feedback', zh: '提交反馈' },
  'phonePage.feedback.preparing': {
    en: 'Your computer is preparing the feedback…',
    zh: '电脑正在准备反馈…',
  },
  'phonePage.feedback.local': {
    en: 'Your feedback is saved on your computer. Nobody else has received it.',
    zh: '反馈已保存在您的电脑上，没有其他人收到。',
  },
  'phonePage.failed': {
    en: 'That did not work. Try again.',
    zh: '操作失败，请重试。',
  },
} satisfies Texts;
