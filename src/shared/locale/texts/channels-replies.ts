import type { Texts } from '../texts.ts';

/** What the agent writes into a conversation on a chat platform besides its answers. */
export const channelsRepliesTexts = {
  'channels.permission.actionAllow': { en: 'Allow', zh: '允许' },
  'channels.permission.actionDeny': { en: 'Deny', zh: '拒绝' },
  'channels.permission.actionStop': { en: 'Stop the task', zh: '停止任务' },
  'channels.permission.replyOptions': {
    en: 'Reply “yes” to allow it, “no” to refuse, or “stop” to end the task. Any other reply refuses and tells the agent what to do instead.',
    zh: '回复“是”允许，“否”拒绝，“停止”结束任务。回复其他内容表示拒绝，并会告诉助手改怎么做。',
  },
  'channels.permission.askAgain': {
    en: 'That reply had no text. Please answer the question above in words.',
    zh: '这条回复没有文字。请用文字回答上面的问题。',
  },
  'channels.permission.tooSoon': {
    en: 'That answer was given before you could read the question above. Please answer it again.',
    zh: '这条回复是在您读到上面的问题之前给出的。请再回答一次。',
  },
  'channels.permission.inWindow': {
    en: 'The owner of this agent has to confirm the next step in the application on their computer.',
    zh: '下一步需要此助手的所有者在其电脑上的应用中确认。',
  },
  'channels.permission.budgetTitle': {
    en: 'The agent has been working for a long time. Should it continue?',
    zh: '助手已经工作了很久。要继续吗？',
  },
  'channels.permission.budgetCount': {
    en: 'It has made {count} tool calls; it asks after every {threshold}.',
    zh: '它已调用 {count} 次工具；每 {threshold} 次会询问一次。',
  },
  'channels.permission.budgetRecent': { en: 'Most recently: {tools}', zh: '最近使用：{tools}' },
  'channels.permission.budgetReplyOptions': {
    en: 'Reply “continue” to go on, or “stop” to end the task.',
    zh: '回复“继续”接着做，或“停止”结束任务。',
  },
  'channels.question.chooseOne': {
    en: 'Reply with a number, or in your own words.',
    zh: '回复编号，或直接用文字回答。',
  },
  'channels.question.chooseSeveral': {
    en: 'Reply with one or more numbers, such as “1, 3”, or in your own words.',
    zh: '回复一个或多个编号，例如“1, 3”，或直接用文字回答。',
  },
  'channels.question.answer': { en: 'Reply with your answer.', zh: '请直接回复您的答案。' },
  'channels.question.mentionAgent': {
    en: 'In this group, mention me in your reply.',
    zh: '在本群中回复时请 @我。',
  },
  'channels.progress.execute-command': { en: 'Running a command', zh: '正在运行命令' },
  'channels.progress.search-web': { en: 'Searching the web', zh: '正在搜索网页' },
  'channels.progress.fetch-web': { en: 'Reading a web page', zh: '正在阅读网页' },
  'channels.progress.read-file': { en: 'Reading a file', zh: '正在读取文件' },
  'channels.progress.write-file': { en: 'Writing a file', zh: '正在写入文件' },
  'channels.progress.edit-file': { en: 'Editing a file', zh: '正在编辑文件' },
  'channels.progress.search-files': { en: 'Searching files', zh: '正在搜索文件' },
  'channels.progress.share-files': { en: 'Sharing files', zh: '正在分享文件' },
  'channels.progress.work': { en: 'Working', zh: '正在处理' },
  'channels.reply.failed': { en: 'The task failed', zh: '任务失败' },
  'channels.reply.stopped': { en: 'The task was stopped.', zh: '任务已停止。' },
  'channels.reply.interrupted': {
    en: 'An earlier message of yours was not answered, because the app was closed or lost its connection. Send it again to continue.',
    zh: '由于应用已关闭或失去了连接，您之前的一条消息未能得到回复。请重新发送该消息以继续。',
  },
  'channels.reply.empty': { en: 'Done.', zh: '已完成。' },
  'channels.reply.discarded': {
    en: 'Your waiting message was removed from the queue and will not be answered.',
    zh: '您排队中的消息已被移除，不会得到回复。',
  },
  'channels.reply.notDelivered': {
    en: 'The answer above could not be sent to the chat app: {reason}',
    zh: '上面的回答未能发送到聊天应用：{reason}',
  },
  'channels.reply.filesNotSent': {
    en: 'These files could not be sent: {files}',
    zh: '以下文件未能发送：{files}',
  },
} satisfies Texts;
