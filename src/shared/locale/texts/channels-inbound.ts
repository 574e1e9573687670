import type { Texts } from '../texts.ts';

/** What people read in a chat platform about their messages, commands and permission to write. */
export const channelsInboundTexts = {
  'channels.inbound.imageUnavailable': {
    en: 'The image couldn’t be read. Please send it again.',
    zh: '无法读取图片，请重新发送。',
  },
  'channels.inbound.fileUnavailable': {
    en: 'The file couldn’t be read. Please send it again.',
    zh: '无法读取文件，请重新发送。',
  },
  'channels.inbound.refused': {
    en: 'Your message wasn’t accepted, because it contains protected information.',
    zh: '消息包含受保护的信息，未被接收。',
  },
  'channels.inbound.tooMany': {
    en: 'You have sent too many messages, so the agent won’t answer this one. Please send it again in a few minutes.',
    zh: '您发送的消息过多，助手不会回复这条消息。请几分钟后重新发送。',
  },
  'channels.inbound.guest': {
    en: 'You are a guest here: the agent does not use its owner’s tasks or memory. If it is your own agent, open Settings, Chat apps in the desktop application and choose “This is me” beside your name.',
    zh: '您当前以访客身份发送消息，助手在这里不会使用其所有者的任务和记忆。如果这是您自己的助手，请在桌面应用中打开“设置 > 聊天应用”，并在您的名字旁选择“这是我”。',
  },
  'channels.inbound.file': { en: '[File: {name}]', zh: '[文件：{name}]' },
  'channels.inbound.video': { en: '[Video message]', zh: '[视频消息]' },
  'channels.inbound.bareFile': { en: '[File]', zh: '[文件]' },
  'channels.inbound.bareVideo': { en: '[Video]', zh: '[视频]' },

  'channels.bridge.quote': { en: '[Quote]', zh: '[引用]' },
  'channels.bridge.diff': { en: '[Changes]', zh: '[代码变更]' },
  'channels.bridge.pasted': { en: '[Pasted text]', zh: '[粘贴的文本]' },

  'channels.autoReply.processing': { en: 'Working on it…', zh: '正在处理…' },
  'channels.autoReply.queued': {
    en: 'Your message is waiting. It will be answered next.',
    zh: '消息已排队，稍后回复。',
  },
  'channels.autoReply.currentTask': { en: 'Working on:', zh: '正在处理：' },
  'channels.autoReply.pending': { en: 'Waiting:', zh: '排队中：' },
  'channels.autoReply.fromDesktop': {
    en: 'a message from the desktop application',
    zh: '来自桌面应用的消息',
  },
  'channels.autoReply.stopHint': {
    en: 'You can stop the current task in the desktop application.',
    zh: '可在桌面应用中停止当前任务。',
  },
  'channels.autoReply.seconds': { en: '{count} s', zh: '{count} 秒' },
  'channels.autoReply.minutes': { en: '{count} min', zh: '{count} 分钟' },

  'channels.admission.pending': {
    en: 'You can’t write to this agent yet. Its owner has been asked and can allow it in the desktop application.',
    zh: '您还不能向此助手发送消息。已通知其所有者，对方可在桌面应用中批准。',
  },
  'channels.admission.full': {
    en: 'Your first {count} messages are kept until then. Please send anything else again once you can write to the agent.',
    zh: '您最先发送的 {count} 条消息会保留到那时。其他内容请在获准后重新发送。',
  },
  'channels.admission.paired': {
    en: 'Paired. You can write to the agent now.',
    zh: '配对成功，现在可以向助手发送消息了。',
  },
  'channels.admission.wrongCode': {
    en: 'This code is wrong or has expired. Ask for a new one.',
    zh: '配对码错误或已过期，请索取新的配对码。',
  },
  'channels.admission.locked': {
    en: 'Too many wrong codes. Try again in {minutes} minutes.',
    zh: '错误次数过多，请在 {minutes} 分钟后重试。',
  },
  'channels.admission.unpairFailed': {
    en: 'Couldn’t remove the pairing. Try again.',
    zh: '无法取消配对，请重试。',
  },

  'channels.binding.unbound': {
    en: 'This conversation is no longer connected to the task “{name}”.',
    zh: '此会话已与任务“{name}”解除绑定。',
  },
  'channels.binding.untitledTask': { en: 'Untitled task', zh: '未命名任务' },

  'channels.slash.new.alreadyNew': {
    en: 'This is already a new conversation.',
    zh: '当前已是新会话。',
  },
  'channels.slash.new.boundUnsupported': {
    en: 'This conversation is connected to a task. Send {command} first.',
    zh: '此会话已绑定任务，请先发送 {command}。',
  },
  'channels.slash.new.creating': { en: 'Starting a new conversation…', zh: '正在开启新会话…' },
  'channels.slash.new.failed': {
    en: 'Couldn’t start a new conversation. {error}',
    zh: '无法开启新会话。{error}',
  },
  'channels.slash.skill.listTitle': { en: 'Skills', zh: '技能' },
  'channels.slash.skill.columnName': { en: 'Name', zh: '名称' },
  'channels.slash.skill.columnDescription': { en: 'Description', zh: '说明' },
  'channels.slash.skill.listHint': {
    en: 'Send {command} with a name and your request to use one.',
    zh: '发送“{command} 名称 请求内容”即可使用。',
  },
  'channels.slash.skill.empty': { en: 'There are no skills yet.', zh: '暂无技能。' },
  'channels.slash.skill.listFailed': {
    en: 'Couldn’t list the skills. Try again.',
    zh: '无法列出技能，请重试。',
  },
  'channels.slash.skill.notFound': {
    en: 'There is no skill “{name}”. Send {command} to see them all.',
    zh: '没有名为“{name}”的技能。发送 {command} 查看全部技能。',
  },
  'channels.slash.skill.notEnabled': {
    en: 'The skill “{name}” is not switched on. Switch it on in the desktop application.',
    zh: '技能“{name}”尚未启用，请在桌面应用中启用。',
  },
  'channels.slash.skill.disabled': {
    en: 'The skill “{name}” is switched off.',
    zh: '技能“{name}”已停用。',
  },
  'channels.slash.skill.triggerFailed': {
    en: 'Couldn’t use the skill. Try again.',
    zh: '无法使用该技能，请重试。',
  },
  'channels.slash.bind.listTitle': { en: 'Tasks', zh: '任务' },
  'channels.slash.bind.listHint': {
    en: 'Send {command} with a number to continue that task here.',
    zh: '发送“{command} 编号”即可在此继续该任务。',
  },
  'channels.slash.bind.empty': {
    en: 'There are no tasks to connect to.',
    zh: '暂无可绑定的任务。',
  },
  'channels.slash.bind.boundMark': { en: '(connected)', zh: '（已绑定）' },
  'channels.slash.bind.alreadyBoundInfo': {
    en: 'This conversation is connected to the task “{name}”. Send {command} to disconnect it.',
    zh: '此会话已绑定任务“{name}”。发送 {command} 可解除绑定。',
  },
  'channels.slash.bind.done': {
    en: 'Connected. Your messages now continue the task “{name}”. Send {command} to disconnect.',
    zh: '绑定成功，之后的消息将继续任务“{name}”。发送 {command} 可解除绑定。',
  },
  'channels.slash.bind.shared': {
    en: 'If you have approved this group, everybody in it can now continue the task and ask about what is in it.',
    zh: '如果您已批准此群聊，群内所有成员现在都可以继续该任务并询问其中的内容。',
  },
  'channels.slash.bind.onlyOwner': {
    en: 'Only the owner of this agent can continue tasks here. If that is you, open Settings, Chat apps in the desktop application and choose “This is me” beside your name.',
    zh: '只有此助手的所有者才能在此继续任务。如果您就是所有者，请在桌面应用中打开“设置 > 聊天应用”，并在您的名字旁选择“这是我”。',
  },
  'channels.slash.bind.unknownNumber': {
    en: 'There is no task with this number. Send {command} to see the list.',
    zh: '没有此编号的任务。发送 {command} 查看列表。',
  },
  'channels.slash.bind.listFailed': {
    en: 'Couldn’t list the tasks. Try again.',
    zh: '无法列出任务，请重试。',
  },
  'channels.slash.bind.failed': {
    en: 'Couldn’t connect the task. Try again.',
    zh: '无法绑定任务，请重试。',
  },
  'channels.slash.unbind.notBound': {
    en: 'This conversation is not connected to a task.',
    zh: '此会话未绑定任务。',
  },
  'channels.slash.unbind.failed': {
    en: 'Couldn’t disconnect the task. Try again.',
    zh: '无法解除绑定，请重试。',
  },
  'channels.slash.time.unknown': { en: 'unknown', zh: '时间未知' },
  'channels.slash.time.justNow': { en: 'just now', zh: '刚刚' },
  'channels.slash.time.minutesAgo': { en: '{count} min ago', zh: '{count} 分钟前' },
  'channels.slash.time.hoursAgo': { en: '{count} h ago', zh: '{count} 小时前' },
  'channels.slash.time.daysAgo': { en: '{count} d ago', zh: '{count} 天前' },
} satisfies Texts;
