import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'feedback.button.label': { en: 'Send feedback', zh: '发送反馈' },
  'feedback.button.keywords': {
    en: 'report problem bug support help contact idea',
    zh: '报告 问题 错误 支持 帮助 联系 建议',
  },
  'feedback.title': { en: 'Feedback', zh: '反馈' },
  'feedback.category': { en: 'What it is about', zh: '反馈类型' },
  'feedback.category.problem': { en: 'Report a problem', zh: '报告问题' },
  'feedback.category.problem.text': {
    en: 'Something does not work, or not as you expect.',
    zh: '某项功能无法使用，或与预期不符。',
  },
  'feedback.category.idea': { en: 'Suggest an improvement', zh: '提出建议' },
  'feedback.category.idea.text': {
    en: 'Something is missing or could be better.',
    zh: '缺少某项功能，或可以做得更好。',
  },
  'feedback.category.network': { en: 'Check the connection', zh: '检查网络连接' },
  'feedback.category.network.text': {
    en: 'Answers are slow or do not arrive.',
    zh: '回答缓慢或无法收到。',
  },
  'feedback.support': { en: 'Ask the support', zh: '联系客服' },
  'feedback.description.problem': {
    en: 'What happened, and what did you expect?',
    zh: '发生了什么？您原本期望什么？',
  },
  'feedback.description.idea': { en: 'What would you like?', zh: '您希望有什么改进？' },
  'feedback.description.required': { en: 'Describe it in a few words.', zh: '请简要描述。' },
  'feedback.screenshots': { en: 'Pictures', zh: '图片' },
  'feedback.screenshots.add': { en: 'Add', zh: '添加' },
  'feedback.screenshots.open': { en: 'Open picture {number}', zh: '打开图片 {number}' },
  'feedback.screenshots.remove': { en: 'Remove picture {number}', zh: '移除图片 {number}' },
  'feedback.screenshots.limit': {
    en: 'You can add up to {count} pictures of at most 10 MB each.',
    zh: '最多可添加 {count} 张图片，每张不超过 10 MB。',
  },
  'feedback.package': { en: 'Diagnostic data', zh: '诊断数据' },
  'feedback.package.text': {
    en: 'Logs and settings, also of the open task. Passwords and keys are removed.',
    zh: '日志和设置，包括当前任务的记录。密码和密钥会被移除。',
  },
  'feedback.package.textWithoutTask': {
    en: 'Logs and settings. Passwords and keys are removed.',
    zh: '日志和设置。密码和密钥会被移除。',
  },
  'feedback.package.read': { en: 'See what it contains', zh: '查看内容' },
  'feedback.package.size': {
    en: { one: '{count} file, packed into {size}', other: '{count} files, packed into {size}' },
    zh: '{count} 个文件，压缩后 {size}',
  },
  'feedback.package.files': { en: 'Files', zh: '文件' },
  'feedback.package.back': { en: 'All files', zh: '所有文件' },
  'feedback.package.open': { en: 'Open in another program', zh: '用其他程序打开' },
  'feedback.package.binary': {
    en: 'This file holds no text. Open the data in another program to look at it.',
    zh: '此文件不是文本，请用其他程序打开查看。',
  },
  'feedback.package.cut': {
    en: 'This is only the beginning of the file.',
    zh: '这里只显示文件的开头部分。',
  },
  'feedback.package.incomplete': {
    en: 'Some data could not be collected. The feedback can be sent without it.',
    zh: '部分数据无法收集，但不影响发送反馈。',
  },
  'feedback.package.save': { en: 'Save its diagnostic data', zh: '保存诊断数据' },
  'feedback.package.gone': {
    en: 'The diagnostic data of this feedback is no longer on this computer.',
    zh: '这条反馈的诊断数据已不在这台电脑上。',
  },
  'feedback.logRequest': { en: 'Logs that the support has asked for', zh: '客服请求的日志' },
  'feedback.failure.accountChanged': {
    en: 'The account has changed meanwhile. Open the feedback window again.',
    zh: '账号已更改，请重新打开反馈窗口。',
  },
  'feedback.failure.picture': {
    en: 'A picture cannot be used. Remove it and send again.',
    zh: '有图片无法使用，请移除后重新发送。',
  },
  'feedback.failure.notSaved': {
    en: 'The feedback could not be saved. Check that there is space on the disk, and send it again.',
    zh: '反馈无法保存。请检查磁盘空间后重新发送。',
  },
  'feedback.more': { en: 'More for “{name}”', zh: '“{name}”的更多操作' },
  'feedback.remove': { en: 'Delete', zh: '删除' },
  'feedback.remove.title': { en: 'Delete this feedback?', zh: '删除这条反馈？' },
  'feedback.remove.text': {
    en: 'It is deleted on this computer. What was already received elsewhere stays there.',
    zh: '将从这台电脑上删除。已被接收的内容不受影响。',
  },
  'feedback.send': { en: 'Send', zh: '发送' },
  'feedback.save': { en: 'Save', zh: '保存' },
  'feedback.staysHere': {
    en: 'This is only saved on this computer, because no recipient is set up. You can pass it on yourself.',
    zh: '尚未设置接收方，因此内容只会保存在这台电脑上。您可以自行转发给他人。',
  },
  'feedback.saved': { en: 'Your feedback is saved.', zh: '反馈已保存。' },
  'feedback.waiting': {
    en: 'Your feedback is saved. It will be sent when there is a connection.',
    zh: '反馈已保存，联网后将自动发送。',
  },
  'feedback.show': { en: 'Show', zh: '查看' },
  'feedback.history': { en: 'Earlier feedback', zh: '历史反馈' },
  'feedback.history.empty': { en: 'You have not sent any feedback yet', zh: '您还没有发送过反馈' },
  'feedback.openLink': { en: 'Open in the browser', zh: '在浏览器中打开' },
  'feedback.state.local': {
    en: 'Saved on this computer. Nobody else has received it',
    zh: '已保存在这台电脑上，没有其他人收到',
  },
  'feedback.state.queued': { en: 'Waiting to be sent', zh: '等待发送' },
  'feedback.state.sending': { en: 'Being sent', zh: '正在发送' },
  'feedback.state.confirming': { en: 'Waiting for confirmation', zh: '等待确认' },
  'feedback.state.completed': { en: 'Received', zh: '已收到' },
  'feedback.state.waiting-network': {
    en: 'Will be sent when there is a connection',
    zh: '联网后将自动发送',
  },
  'feedback.state.needs-attention': { en: 'Could not be sent', zh: '发送失败' },
  'feedback.state.expired': { en: 'Too old to be sent', zh: '已过期，不再发送' },
  'feedback.attention.files': {
    en: 'Could not be sent, because its files are missing',
    zh: '文件缺失，发送失败',
  },
  'feedback.attention.rejected': { en: 'The service refused it', zh: '服务拒绝接收' },
  'feedback.notice.completed': {
    en: 'Your feedback has arrived. Thank you!',
    zh: '反馈已送达，谢谢！',
  },
  'feedback.notice.local': {
    en: 'Your feedback is saved on this computer. Nobody else has received it. Open it to pass it on.',
    zh: '反馈已保存在这台电脑上，没有其他人收到。您可以打开并转发给他人。',
  },
  'feedback.open': { en: 'Open', zh: '打开' },
  'feedback.notice.needs-attention': {
    en: 'Your feedback could not be sent.',
    zh: '您的反馈发送失败。',
  },
  'feedback.notice.failure': { en: 'Could not be sent: {stage}', zh: '发送失败：{stage}' },
  'feedback.delivery.actionFailed': {
    en: 'That did not work. Please try again.',
    zh: '操作失败，请重试。',
  },
  'feedback.stage.account': { en: 'the account was not ready', zh: '账号尚未就绪' },
  'feedback.stage.context': { en: 'its details could not be read', zh: '无法读取相关信息' },
  'feedback.stage.workspace': {
    en: 'the task’s folder could not be read',
    zh: '无法读取任务文件夹',
  },
  'feedback.stage.screenshots': { en: 'a picture could not be read', zh: '无法读取图片' },
  'feedback.stage.materials': {
    en: 'the diagnostic data could not be collected',
    zh: '无法收集诊断数据',
  },
  'feedback.stage.save': { en: 'it could not be saved', zh: '无法保存' },
  'feedback.stage.communication': {
    en: 'the application did not answer',
    zh: '应用没有响应',
  },
  'feedback.stage.upload': { en: 'the upload failed', zh: '上传失败' },
  'feedback.stage.send': { en: 'the service did not accept it', zh: '服务未接受' },
  'feedback.stage.confirm': {
    en: 'the service did not confirm it',
    zh: '服务未确认',
  },
  'feedback.stage.expiry': { en: 'it is too old', zh: '已过期' },
  'feedback.stage.recovery': {
    en: 'it could not be continued after a restart',
    zh: '重启后无法继续发送',
  },
  'feedback.stage.other': { en: 'something unexpected happened', zh: '发生了意外情况' },

  'answerFeedback.like': { en: 'Good answer', zh: '回答得好' },
  'answerFeedback.dislike': { en: 'Bad answer', zh: '回答不好' },
  'answerFeedback.artifact.like': { en: 'Good: {name}', zh: '做得好：{name}' },
  'answerFeedback.artifact.dislike': { en: 'Bad: {name}', zh: '做得不好：{name}' },
  'answerFeedback.comment': { en: 'Add a comment', zh: '添加评论' },
  'answerFeedback.editComment': { en: 'Change the comment', zh: '修改评论' },
  'answerFeedback.whatHappened': { en: 'Say what went wrong', zh: '说明出了什么问题' },
  'answerFeedback.reasons': { en: 'Reasons', zh: '原因' },
  'answerFeedback.comment.like': { en: 'What was good?', zh: '哪里做得好？' },
  'answerFeedback.comment.dislike': { en: 'What was wrong?', zh: '哪里有问题？' },
  'answerFeedback.comment.none': { en: 'What went wrong?', zh: '出了什么问题？' },
  'answerFeedback.scope': {
    en: 'Only your opinion is sent, not the conversation or its files.',
    zh: '只会发送您的看法，不会发送对话内容或文件。',
  },
  'answerFeedback.staysHere': {
    en: 'Your opinion is only saved on this computer.',
    zh: '您的看法只会保存在这台电脑上。',
  },
  'answerFeedback.conflict': {
    en: 'Your opinion was changed on another device. Send yours to replace it.',
    zh: '您的看法已在其他设备上更改，发送后将替换。',
  },
  'answerFeedback.thanks': { en: 'Thank you for your opinion.', zh: '感谢您的反馈。' },

  'crashReport.offer.application': {
    en: 'The application did not close properly last time.',
    zh: '应用上次未正常退出。',
  },
  'crashReport.offer.part': {
    en: 'A part of the application crashed last time.',
    zh: '应用的一部分上次发生崩溃。',
  },
  'crashReport.look': { en: 'Report it', zh: '报告' },
  'crashReport.title.application': {
    en: 'The application closed unexpectedly',
    zh: '应用意外退出',
  },
  'crashReport.title.part': {
    en: 'A part of the application crashed',
    zh: '应用的一部分发生崩溃',
  },
  'crashReport.text': {
    en: 'Last start: {time}. A report helps to find the cause. Nothing has been sent so far.',
    zh: '启动时间：{time}。报告有助于查找原因，目前尚未发送任何内容。',
  },
  'crashReport.dump': { en: 'Memory dump', zh: '内存转储' },
  'crashReport.dump.text': {
    en: 'Shows best what went wrong, but can hold what you were working on.',
    zh: '最有助于查找原因，但可能包含您正在处理的内容。',
  },
  'crashReport.decline': { en: 'Don’t send', zh: '不发送' },
  'crashReport.discard': { en: 'Don’t save', zh: '不保存' },
  'crashReport.send': { en: 'Send report', zh: '发送报告' },

  'questionnaire.offer': {
    en: 'How satisfied are you? One question, if you like.',
    zh: '您的满意度如何？愿意的话请回答一个问题。',
  },
  'questionnaire.open': { en: 'Answer', zh: '回答' },
  'questionnaire.title': { en: 'Your opinion', zh: '您的看法' },
  'questionnaire.reasons': { en: 'Reasons', zh: '原因' },
  'questionnaire.comment': { en: 'What should we know?', zh: '还有什么想告诉我们？' },
  'questionnaire.optional': { en: 'Optional', zh: '选填' },
  'questionnaire.submit': { en: 'Send', zh: '发送' },
  'questionnaire.thanks': { en: 'Thank you for your answer.', zh: '感谢您的回答。' },
} satisfies Texts;

/** The local back end asks these after a feedback. */
export const mainTexts = {
  'logRequest.question': {
    en: 'Send the logs of this computer to support?',
    zh: '是否将此电脑的日志发送给技术支持？',
  },
  'logRequest.detail': {
    en: 'The service has asked for them. They say what the application did, and which errors occurred.',
    zh: '服务请求了这些日志。其中记录了应用的操作和发生的错误。',
  },
  'logRequest.once': { en: 'Send', zh: '发送' },
  'logRequest.always': { en: 'Always send', zh: '始终发送' },
  'logRequest.never': { en: 'Never send', zh: '从不发送' },
  'logRequest.refuse': { en: 'Don’t send', zh: '不发送' },
  'questionnaire.question': {
    en: 'How satisfied are you with the application?',
    zh: '您对本应用的满意度如何？',
  },
  'questionnaire.score.1': { en: 'Very dissatisfied', zh: '非常不满意' },
  'questionnaire.score.2': { en: 'Dissatisfied', zh: '不满意' },
  'questionnaire.score.3': { en: 'Neither', zh: '一般' },
  'questionnaire.score.4': { en: 'Satisfied', zh: '满意' },
  'questionnaire.score.5': { en: 'Very satisfied', zh: '非常满意' },
  'questionnaire.reason.slow': { en: 'It is slow', zh: '速度慢' },
  'questionnaire.reason.unclear': { en: 'It is hard to use', zh: '不易使用' },
  'questionnaire.reason.unsolved': { en: 'It did not solve my task', zh: '没有完成我的任务' },
} satisfies Texts;
