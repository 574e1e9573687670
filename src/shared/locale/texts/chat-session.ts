import type { Texts } from '../texts.ts';

/** Texts of the main process about running and queued messages. */
export const chatSessionTexts = {
  'chatSession.stopUnconfirmed': {
    en: 'The agent did not stop in time. Something it started may still be running.',
    zh: '助手未能及时停止，它启动的操作可能仍在运行。',
  },
  'chatSession.answerNotStored': {
    en: 'Couldn’t save this response. Check that the disk is not full.',
    zh: '此回答未能保存，请检查磁盘空间是否已满。',
  },
  'chatSession.startFailed': {
    en: 'Couldn’t send your message. It is still in the queue; resume the queue to try again.',
    zh: '消息发送失败，仍保留在队列中。请继续队列以重试。',
  },
  'chatSession.firstTurnStopUnconfirmed': {
    en: 'The agent may already have started on this message. Check the conversation before you send it again.',
    zh: '助手可能已开始处理这条消息。再次发送前，请先检查对话。',
  },
  'chatSession.engineIncompatible': {
    en: 'The agent program that this task uses cannot follow the rules set for this request. Start a new task with the built-in one. Details: {reason}',
    zh: '此任务使用的智能体程序无法遵守为此请求设定的规则。请使用内置程序新建任务。详情：{reason}',
  },
  'chatSession.tooManyEngines': {
    en: 'Too many tasks are running at once. Wait for one to finish, then try again.',
    zh: '同时运行的任务过多。请等待其中一个完成后重试。',
  },
  'chatSession.engineUnavailable': {
    en: 'The agent program that this task uses is not available on this computer. Start a new task to continue.',
    zh: '此任务使用的智能体程序在这台电脑上不可用。请新建任务以继续。',
  },
  'chatSession.workbenchUnavailable': {
    en: 'The app that you chose for this task could not be started. Install it again, or start a task without it.',
    zh: '您为此任务选择的应用无法启动。请重新安装，或新建一个不使用它的任务。',
  },
  'chatSession.applicationUnavailable': {
    en: 'This conversation belongs to an application that cannot answer now. Check that the application and the skills that it uses are switched on, then send the message again. To go on without it, branch into a new task below an earlier answer.',
    zh: '此对话属于某个应用，而该应用目前无法回答。请确认该应用及其使用的技能均已启用，然后重新发送消息。如需脱离该应用继续，请在之前的回答下方从此处创建新任务。',
  },
  'chatSession.mentionUnavailable': {
    en: 'The message mentions a skill, plugin or agent that cannot be used in this conversation. Remove the mention, then send the message again.',
    zh: '消息中提到的技能、插件或智能体无法在此对话中使用。请移除后重新发送消息。',
  },
  'chatSession.pluginSkillUnavailable': {
    en: 'The message mentions a skill whose plugin is switched off or no longer installed. Switch the plugin on, or send the message without the skill.',
    zh: '消息中提到的技能所属的插件已停用或已移除。请启用该插件，或去掉该技能后重新发送。',
  },
  'chatSession.thinkingLevelUnavailable': {
    en: 'This model does not offer that thinking level. Choose another level or another model.',
    zh: '该模型不支持此思考强度，请选择其他强度或其他模型。',
  },
  'chatSession.contextBudgetExceeded': {
    en: 'This message and the conversation so far are too long for the model. Shorten the message, choose a model with a larger context window, or start a new task.',
    zh: '这条消息和之前的对话超出了模型的上下文长度。请缩短消息、选择上下文更长的模型，或新建任务。',
  },
  'chatSession.nothingToCompact': {
    en: 'There is nothing to compact yet.',
    zh: '目前没有可压缩的内容。',
  },
} satisfies Texts;
