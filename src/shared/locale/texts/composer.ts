import type { Texts } from '../texts.ts';

/** Texts of the composer and of the new-task page. */
export const composerTexts = {
  'composer.label': { en: 'New message', zh: '新消息' },
  'composer.message': { en: 'Message', zh: '消息' },
  'composer.newTask': {
    en: 'Describe a task. Type @ for files, skills and more',
    zh: '描述一项任务。输入 @ 引用文件、技能等',
  },
  'composer.newTask.noFolder': {
    en: 'Describe a task. Type @ for skills and more',
    zh: '描述一项任务。输入 @ 引用技能等',
  },
  'composer.reply': { en: 'Write a message', zh: '输入消息' },
  'composer.followUp': { en: 'Send a follow-up', zh: '发送后续消息' },
  'composer.asked': { en: 'Type your answer', zh: '输入您的回答' },
  'composer.askedForApproval': {
    en: 'Or deny and tell the agent what to do instead',
    zh: '或拒绝并告诉助手应该怎么做',
  },
  'composer.send': { en: 'Send', zh: '发送' },
  'composer.stop': { en: 'Stop', zh: '停止' },
  'composer.attach': { en: 'Attach files', zh: '添加文件' },
  'composer.addFolder': { en: 'Add folder', zh: '添加文件夹' },
  'composer.shareFolder': { en: 'Share folder with this chat', zh: '与此聊天共享文件夹' },
  'composer.attaching': { en: 'Adding files', zh: '正在添加文件' },
  'composer.removeAttachment': { en: 'Remove {name}', zh: '移除 {name}' },
  'composer.openAttachment': { en: 'Preview {name}', zh: '预览 {name}' },
  'composer.pastedText': { en: 'Pasted text', zh: '粘贴的文本' },
  'composer.lines': { en: { one: '{count} line', other: '{count} lines' }, zh: '{count} 行' },
  'composer.suggestions': { en: 'Suggestions', zh: '建议' },
  'composer.noFiles': {
    en: 'Files can’t be added to this conversation.',
    zh: '此对话无法添加文件。',
  },
  'composer.dropFiles': { en: 'Drop files to attach', zh: '松开即可添加文件' },

  'composer.mode': { en: 'Mode', zh: '模式' },
  'composer.mode.agent': { en: 'Agent', zh: '执行' },
  'composer.mode.agent.text': { en: 'Works on the task right away.', zh: '立即开始处理任务。' },
  'composer.mode.plan': { en: 'Plan', zh: '计划' },
  'composer.mode.plan.text': {
    en: 'Proposes a plan without changing anything.',
    zh: '只提出计划，不做任何更改。',
  },

  'composer.permission': { en: 'Permissions', zh: '权限' },
  'composer.permission.scope': { en: 'Applies to all tasks', zh: '适用于所有任务' },
  'composer.permission.request_approval': { en: 'Ask first', zh: '先询问' },
  'composer.permission.request_approval.text': {
    en: 'Asks before running commands, changing files or opening web pages.',
    zh: '运行命令、更改文件或打开网页前先询问您。',
  },
  'composer.permission.restricted_access': { en: 'Restricted access', zh: '受限访问' },
  'composer.permission.restricted_access.text': {
    en: 'Asks first, also before reading files outside the task.',
    zh: '先询问，读取任务范围外的文件前也会询问。',
  },
  'composer.permission.auto_review': { en: 'Auto-review', zh: '自动审查' },
  'composer.permission.auto_review.text': {
    en: 'A model checks risky steps, approves safe ones and asks you about the rest.',
    zh: '由模型检查有风险的操作，批准安全的，其余询问您。',
  },
  'composer.permission.full_access': { en: 'Full access', zh: '完全访问' },
  'composer.permission.full_access.text': {
    en: 'Runs commands and changes files without asking.',
    zh: '直接运行命令和更改文件，不再询问。',
  },
  'composer.fullAccess.title': {
    en: 'Allow full access for all tasks?',
    zh: '允许所有任务完全访问？',
  },
  'composer.fullAccess.text': {
    en: 'This applies to all tasks, including those that are running now. The agent will run commands, change files and use connectors without asking, until you turn full access off.',
    zh: '此设置适用于所有任务，包括正在运行的任务。在您关闭完全访问之前，助手将直接运行命令、更改文件和使用连接器，不再询问。',
  },
  'composer.fullAccess.allow': { en: 'Allow full access', zh: '允许完全访问' },

  'composer.model': { en: 'Model', zh: '模型' },
  'composer.model.settings': { en: 'Model settings', zh: '模型设置' },
  'composer.model.noImages': { en: 'Cannot read images', zh: '无法读取图片' },
} satisfies Texts;
