import type { Texts } from '../texts.ts';

/** Where one writes to the agent, and the page for a new task around it. */
export const composerTexts = {
  'composer.label': { en: 'New message', zh: '新消息' },
  'composer.message': { en: 'Message', zh: '消息' },
  'composer.newTask': {
    en: 'Describe a task. Type @ for files and skills',
    zh: '描述一项任务。输入 @ 引用文件和技能',
  },
  'composer.reply': { en: 'Write a message', zh: '输入消息' },
  'composer.followUp': { en: 'Add something', zh: '补充内容' },
  'composer.asked': {
    en: 'Answer above, or write what comes next',
    zh: '请在上方答复，或写下后续内容',
  },
  'composer.send': { en: 'Send', zh: '发送' },
  'composer.stop': { en: 'Stop', zh: '停止' },
  'composer.attach': { en: 'Attach files', zh: '添加文件' },
  'composer.attaching': { en: 'Adding files', zh: '正在添加文件' },
  'composer.removeAttachment': { en: 'Remove {name}', zh: '移除 {name}' },
  'composer.openAttachment': { en: 'Show {name}', zh: '查看 {name}' },
  'composer.pastedText': { en: 'Pasted text', zh: '粘贴的文本' },
  'composer.lines': { en: '{count} lines', zh: '{count} 行' },
  'composer.suggestions': { en: 'Suggestions', zh: '建议' },
  'composer.dropFiles': { en: 'Drop the files to attach them', zh: '松开即可添加文件' },

  'composer.mode': { en: 'Way of working', zh: '工作方式' },
  'composer.mode.agent': { en: 'Do it', zh: '直接执行' },
  'composer.mode.agent.text': { en: 'The agent gets to work.', zh: '助手立即开始工作。' },
  'composer.mode.plan': { en: 'Plan first', zh: '先做计划' },
  'composer.mode.plan.text': {
    en: 'The agent says what it would do and changes nothing.',
    zh: '助手只说明打算怎么做，不做任何更改。',
  },

  'composer.permission': { en: 'Permissions', zh: '权限' },
  'composer.permission.request_approval': { en: 'Ask me', zh: '先询问我' },
  'composer.permission.request_approval.text': {
    en: 'You approve commands, changes and web pages.',
    zh: '命令、更改和网页访问需经您允许。',
  },
  'composer.permission.auto_review': { en: 'Review for me', zh: '自动审查' },
  'composer.permission.auto_review.text': {
    en: 'A second model approves what is safe and asks about the rest.',
    zh: '由另一模型批准安全的操作，其余操作询问您。',
  },
  'composer.permission.full_access': { en: 'Full access', zh: '完全访问' },
  'composer.permission.full_access.text': {
    en: 'Everything runs without asking. For work that can be undone.',
    zh: '所有操作直接执行，不再询问。适用于可撤销的工作。',
  },

  'composer.model': { en: 'Model', zh: '模型' },
  'composer.model.connect': { en: 'Connect a real model', zh: '连接真正的模型' },
  'composer.model.settings': { en: 'Model settings', zh: '模型设置' },
  'composer.model.noImages': { en: 'Reads no images', zh: '无法读取图片' },

  'home.greeting': { en: 'What needs to be done?', zh: '需要做什么？' },
  'home.greeting.name': { en: 'What needs to be done, {name}?', zh: '{name}，需要做什么？' },
  'home.workplace': { en: 'Where to work', zh: '工作位置' },
  'home.noWorkplace': { en: 'Work in a folder', zh: '在文件夹中工作' },
  'home.projects': { en: 'Projects', zh: '项目' },
  'home.recentFolders': { en: 'Recent folders', zh: '最近的文件夹' },
  'home.chooseFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'home.withoutFolder': { en: 'Without a folder', zh: '不使用文件夹' },
  'home.starter.report': { en: 'Turn numbers into a report', zh: '将数据整理成报告' },
  'home.starter.report.prompt': {
    en: 'Read the spreadsheets in this folder and write a one-page report with the most important numbers and trends.',
    zh: '阅读此文件夹中的表格，写一份一页的报告，列出最重要的数字和趋势。',
  },
  'home.starter.tidy': { en: 'Tidy up a folder', zh: '整理文件夹' },
  'home.starter.tidy.prompt': {
    en: 'Look through this folder and propose a clear structure. Show me the plan before you move anything.',
    zh: '查看此文件夹并提出清晰的结构。移动任何内容之前，请先给我看计划。',
  },
  'home.starter.research': { en: 'Research a topic', zh: '调研一个主题' },
  'home.starter.research.prompt': {
    en: 'Research the following topic and summarise it on two pages with sources: ',
    zh: '调研以下主题，用两页篇幅总结并附上来源：',
  },
  'home.starter.letter': { en: 'Draft a difficult email', zh: '起草一封棘手的邮件' },
  'home.starter.letter.prompt': {
    en: 'Draft a friendly but clear email about the following: ',
    zh: '就以下内容起草一封友好而明确的邮件：',
  },
} satisfies Texts;
