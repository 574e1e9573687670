import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'spaceChat.files': { en: 'Files of this conversation', zh: '本对话的文件' },
  'spaceChat.empty': { en: 'No messages yet', zh: '还没有消息' },
  'spaceChat.empty.text': {
    en: 'Write to the others here. The assistant answers too, unless you choose “Members only”.',
    zh: '在这里给大家写消息。助理也会回答，除非您选择“仅成员”。',
  },
  'spaceChat.busy': { en: 'The assistant is working', zh: '助理正在处理' },
  'spaceChat.waiting': { en: 'The assistant reads this next', zh: '助理稍后会读取这条消息' },
  'spaceChat.edited': { en: 'edited', zh: '已编辑' },
  'spaceChat.more': { en: 'More actions', zh: '更多操作' },
  'spaceChat.reply': { en: 'Reply', zh: '回复' },
  'spaceChat.reply.cancel': { en: 'Do not reply to this message', zh: '取消回复这条消息' },
  'spaceChat.reply.gone': { en: 'An earlier message', zh: '一条较早的消息' },
  'spaceChat.react': { en: 'React', zh: '添加表情' },
  'spaceChat.react.agree': { en: 'Thumbs up', zh: '赞' },
  'spaceChat.react.love': { en: 'Heart', zh: '喜欢' },
  'spaceChat.react.laugh': { en: 'Laugh', zh: '大笑' },
  'spaceChat.react.celebrate': { en: 'Celebrate', zh: '庆祝' },
  'spaceChat.react.look': { en: 'Looking into it', zh: '我来看看' },
  'spaceChat.react.done': { en: 'Done', zh: '已完成' },
  'spaceChat.reactions': { en: 'Reactions', zh: '表情回应' },
  'spaceChat.remove': { en: 'Delete', zh: '删除' },
  'spaceChat.remove.title': { en: 'Delete this message?', zh: '删除这条消息？' },
  'spaceChat.remove.text': {
    en: 'It disappears for everybody. What the assistant has already read stays known to it.',
    zh: '所有人都将无法再看到它。助理已经读取的内容仍会记得。',
  },
  'spaceChat.change.conflict': {
    en: 'The message has changed in the meantime. Look at it and try again.',
    zh: '消息已被更改，请查看后重试。',
  },
  'spaceChat.change.forbidden': {
    en: 'You cannot change this message.',
    zh: '您无法更改这条消息。',
  },
  'spaceChat.change.gone': {
    en: 'The message has been deleted.',
    zh: '这条消息已被删除。',
  },
  'spaceChat.change.unknown': {
    en: 'The connection was lost. It will show in the conversation whether the change has arrived.',
    zh: '连接已中断。更改是否生效，稍后可在对话中看到。',
  },
  'spaceChat.change.failed': {
    en: 'The message could not be changed. Check your connection and try again.',
    zh: '无法更改消息。请检查网络连接后重试。',
  },
  'spaceChat.sending': { en: 'Sending…', zh: '正在发送…' },
  'spaceChat.undelivered.failed': { en: 'Not delivered', zh: '未送达' },
  'spaceChat.undelivered.unknown': {
    en: 'The connection was lost while this was sent',
    zh: '发送过程中连接中断',
  },
  'spaceChat.undelivered.check': { en: 'Check now', zh: '立即检查' },
  'spaceChat.undelivered.discard': { en: 'Discard', zh: '放弃' },
  'spaceChat.uploading': { en: 'Uploading {name}…', zh: '正在上传 {name}…' },
  'spaceChat.uploadFailed': {
    en: 'A file could not be uploaded, so the message was not sent. Check your connection and try again.',
    zh: '文件上传失败，消息未发送。请检查网络连接后重试。',
  },
  'spaceChat.sendFailed': {
    en: 'The message was not sent. Check your connection and try again.',
    zh: '消息未发送。请检查网络连接后重试。',
  },
  'spaceChat.stopFailed': {
    en: 'The assistant could not be stopped. Try again.',
    zh: '无法停止助理，请重试。',
  },
  'spaceChat.notReady': {
    en: 'The assistant is still working. Send this once it has answered, or stop it first.',
    zh: '助理仍在处理中。请在它回答后再发送，或先将其停止。',
  },
  'spaceChat.reconnecting': { en: 'Connecting again…', zh: '正在重新连接…' },
  'spaceChat.disconnected': {
    en: 'The connection is interrupted. Send this once it is back.',
    zh: '连接已中断，请在恢复后再发送。',
  },
  'spaceChat.audience': { en: 'Who answers', zh: '谁来回答' },
  'spaceChat.audience.assistant': { en: 'Assistant', zh: '助理' },
  'spaceChat.audience.assistant.text': {
    en: 'The assistant answers, and all members see it.',
    zh: '由助理回答，所有成员都能看到。',
  },
  'spaceChat.audience.members': { en: 'Members only', zh: '仅成员' },
  'spaceChat.audience.members.text': {
    en: 'The assistant does not answer this.',
    zh: '助理不会回答这条消息。',
  },
  'spaceChat.question.website': { en: 'Open a website', zh: '打开网站' },
  'spaceChat.question.tool': { en: 'Use {tool}', zh: '使用 {tool}' },
  'spaceChat.question.planned': {
    en: 'It works in the background on this computer, without access to your files, mail and other apps. It asks before it opens a new website.',
    zh: '任务在此电脑的后台运行，无法访问您的文件、邮件和其他应用。打开新网站前会先征求您的同意。',
  },
  'spaceChat.question.taken': {
    en: 'Somebody else has already answered this question.',
    zh: '其他成员已经回答了这个问题。',
  },
  'spaceChat.question.answeredBy': {
    en: '{name} has answered the assistant’s question.',
    zh: '{name} 已回答助理的问题。',
  },
  'spaceChat.question.forbidden': {
    en: 'You can no longer answer here, because you are not a member of this space.',
    zh: '您已不是此空间的成员，无法在此回答。',
  },
  'spaceChat.question.unknown': {
    en: 'The answer may not have arrived. Check your connection and try again.',
    zh: '回答可能未送达。请检查网络连接后重试。',
  },
  'spaceChat.question.invalid': {
    en: 'The assistant cannot use this answer. Choose one of the options.',
    zh: '助理无法使用该回答，请选择其中一个选项。',
  },
  'spaceChat.question.invalidField': {
    en: 'This question needs another answer: {question}',
    zh: '以下问题需要重新回答：{question}',
  },
  'spaceChat.file.failed': {
    en: 'The file could not be opened. Check your connection and try again.',
    zh: '无法打开文件。请检查网络连接后重试。',
  },

  'personalAssistant.title': { en: 'Assistant', zh: '助理' },
  'personalAssistant.identityRequired': {
    en: 'Your assistant cannot be reached. Check that you are signed in and connected, and try again.',
    zh: '无法连接您的助理。请确认已登录并已联网，然后重试。',
  },
  'personalAssistant.retry': { en: 'Try again', zh: '重试' },
  'personalAssistant.writeFailed': {
    en: 'That did not work, and nothing was changed. Check your connection and try again.',
    zh: '操作失败，未做任何更改。请检查网络连接后重试。',
  },

  'personalAssistant.intro.title': { en: 'An assistant of your own', zh: '您的专属助理' },
  'personalAssistant.intro.text': {
    en: 'It remembers your conversation, keeps its files for you, and goes on working when you close the window.',
    zh: '它会记住与您的对话，为您保管文件，关闭窗口后也会继续工作。',
  },
  'personalAssistant.name': { en: 'What should it be called?', zh: '您想怎么称呼它？' },
  'personalAssistant.name.usual': { en: 'Robin', zh: '小助' },
  'personalAssistant.userTitle': { en: 'How should it address you?', zh: '它应该怎么称呼您？' },
  'personalAssistant.userTitle.note': { en: 'Optional', zh: '选填' },
  'personalAssistant.create': { en: 'Get started', zh: '开始使用' },
  'personalAssistant.preparing': {
    en: 'Your assistant is being prepared. This takes a moment.',
    zh: '正在准备您的助理，请稍候。',
  },
  'personalAssistant.failed': {
    en: 'Your assistant could not be set up.',
    zh: '无法设置您的助理。',
  },
  'personalAssistant.failed.final': {
    en: 'Your assistant could not be set up. Please tell the support.',
    zh: '无法设置您的助理，请联系客服。',
  },
  'personalAssistant.profileError.details': { en: 'Details: {code}', zh: '详细信息：{code}' },
  'personalAssistant.profileError.reason.accessDenied': {
    en: 'Your account may not use the assistant. Sign in again or ask your administrator.',
    zh: '您的账号无权使用助理。请重新登录或联系管理员。',
  },
  'personalAssistant.profileError.reason.timedOut': {
    en: 'The service took too long to answer. Try again.',
    zh: '服务响应超时，请重试。',
  },
  'personalAssistant.profileError.reason.serviceUnavailable': {
    en: 'The service does not work at the moment. Try again in a few minutes.',
    zh: '服务暂时不可用，请几分钟后重试。',
  },
  'personalAssistant.profileError.reason.invalidResponse': {
    en: 'The answer of the service could not be read. Update the application and try again.',
    zh: '无法读取服务的响应。请更新应用后重试。',
  },
  'personalAssistant.profileError.reason.invalidRequest': {
    en: 'The service does not accept these names. Change them and try again.',
    zh: '服务不接受这些名称，请修改后重试。',
  },
  'personalAssistant.profileError.reason.cancelled': {
    en: 'This was cancelled. Try again.',
    zh: '操作已取消，请重试。',
  },
  'personalAssistant.profileError.reason.connectionInterrupted': {
    en: 'The connection was interrupted. Check your network and try again.',
    zh: '连接中断。请检查网络后重试。',
  },
  'personalAssistant.profileError.reason.unknown': {
    en: 'Something unexpected happened. Try again.',
    zh: '发生了意外错误，请重试。',
  },

  'personalAssistant.start.title': { en: 'Hello, I am {name}', zh: '您好，我是{name}' },
  'personalAssistant.start.text': {
    en: 'Ask me for anything you would give a colleague. I keep the files that I make for you.',
    zh: '您可以像交代同事一样把事情交给我。我为您制作的文件会一直保留。',
  },
  'personalAssistant.start.plan': { en: 'Plan my week with me', zh: '和我一起安排本周计划' },
  'personalAssistant.start.document': {
    en: 'Write a checklist for a move, as a document',
    zh: '写一份搬家清单，并做成文档',
  },
  'personalAssistant.start.table': {
    en: 'Make a table for my expenses',
    zh: '制作一张记录支出的表格',
  },
  'personalAssistant.practice': {
    en: 'The practice model answers for now. Choose a model for real work.',
    zh: '目前由练习模型回答。请选择模型来处理实际工作。',
  },
  'personalAssistant.files': { en: 'Files of this conversation', zh: '本对话的文件' },
  'personalAssistant.connectors': { en: 'Connectors', zh: '连接器' },
  'personalAssistant.connectors.text': {
    en: 'Mention a connector in a message, and your assistant can use it.',
    zh: '在消息中提及连接器，助理即可使用它。',
  },
  'personalAssistant.connectors.local': {
    en: 'Only for tasks on this computer',
    zh: '仅用于这台电脑上的任务',
  },
  'personalAssistant.connectors.mention': {
    en: 'Use {name} in the next message',
    zh: '在下一条消息中使用 {name}',
  },
  'personalAssistant.connectors.empty': { en: 'No connectors yet', zh: '还没有连接器' },
  'personalAssistant.connectors.open': { en: 'Find connectors', zh: '查找连接器' },
  'personalAssistant.connectors.connected': { en: 'Connected', zh: '已连接' },
  'personalAssistant.connectors.pending': { en: 'Connecting…', zh: '正在连接…' },
  'personalAssistant.connectors.connect': { en: 'Connect', zh: '连接' },
  'personalAssistant.tasks': { en: 'Tasks', zh: '任务' },
  'personalAssistant.tasks.text': {
    en: 'Longer work that your assistant does in the background appears here.',
    zh: '助理在后台处理的较长的工作会显示在这里。',
  },
  'personalAssistant.tasks.running': { en: 'Working', zh: '正在处理' },
  'personalAssistant.tasks.empty': { en: 'No tasks yet', zh: '还没有任务' },
  'personalAssistant.tasks.remove': { en: 'Delete {name}', zh: '删除 {name}' },
  'personalAssistant.tasks.remove.title': { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  'personalAssistant.tasks.remove.text': {
    en: 'The task and its conversation are deleted for good. Files that the assistant has given you stay.',
    zh: '任务及其对话将被永久删除。助理已交给您的文件会保留。',
  },
  'personalAssistant.tasks.remove.confirm': { en: 'Delete', zh: '删除' },
  'personalAssistant.untitledTask': { en: 'Untitled task', zh: '未命名任务' },
  'personalAssistant.mentions': { en: 'Tasks', zh: '任务' },
  'personalAssistant.handedOver': {
    en: 'Your assistant can continue this task until you write in it.',
    zh: '在您写下新消息之前，助理可以继续处理此任务。',
  },
  'personalAssistant.takeBack': { en: 'Take back', zh: '收回' },
} satisfies Texts;
