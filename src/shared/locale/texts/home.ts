import type { Texts } from '../texts.ts';

/** Texts of the "New task" screen. */
export const homeTexts = {
  'home.greeting': { en: 'What can I do for you?', zh: '需要我做些什么？' },
  'home.greeting.name': { en: 'What can I do for you, {name}?', zh: '{name}，需要我做些什么？' },
  'home.workplace': { en: 'Task folder', zh: '任务文件夹' },
  'home.noWorkplace': { en: 'Work in a folder', zh: '在文件夹中工作' },
  'home.project': { en: 'Project', zh: '项目' },
  'home.projects': { en: 'Projects', zh: '项目' },
  'home.recentFolders': { en: 'Recent folders', zh: '最近使用的文件夹' },
  'home.chooseFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'home.withoutFolder': { en: 'No folder', zh: '不使用文件夹' },

  'home.exampleUnavailable': {
    en: 'The files of this example cannot be loaded. Check your connection and try again.',
    zh: '无法加载此示例的文件。请检查网络连接后重试。',
  },
  'home.exampleTooLarge': {
    en: 'The files of this example are too large to load here.',
    zh: '此示例的文件过大，无法在此加载。',
  },
  'home.starters': { en: 'Suggestions', zh: '建议' },
  'home.addModel': { en: 'Connect a model for real work', zh: '连接模型以处理实际工作' },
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
  'home.starter.research': { en: 'Research a topic', zh: '做专题调研' },
  'home.starter.research.prompt': {
    en: 'Research the following topic and write a two-page summary with sources: ',
    zh: '调研以下主题，用两页篇幅总结并附上来源：',
  },
  'home.webSearch.title': { en: 'Set up web search first', zh: '请先设置网页搜索' },
  'home.webSearch.text': {
    en: 'This task needs sources from the web. The agent cannot search it yet.',
    zh: '此任务需要网上的资料来源，而助手目前还不能搜索网页。',
  },
  'home.webSearch.setUp': { en: 'Set up web search', zh: '设置网页搜索' },
  'home.starter.letter': { en: 'Draft a difficult email', zh: '写一封不好开口的邮件' },
  'home.starter.letter.prompt': {
    en: 'Draft a friendly but clear email about the following: ',
    zh: '帮我写一封语气友好、意思明确的邮件，内容是：',
  },

  // The practice model must recognize these prompts.
  'home.starter.tour': { en: 'See what the practice model can do', zh: '了解练习模型能做什么' },
  'home.starter.tour.prompt': { en: 'What can you do?', zh: '你能做什么？' },
  'home.starter.listFiles': { en: 'List the files in a folder', zh: '列出文件夹中的文件' },
  'home.starter.listFiles.prompt': {
    en: 'Which files are in this folder?',
    zh: '这个文件夹里有哪些文件？',
  },
  'home.starter.sampleReport': { en: 'Create a sample report', zh: '生成示例报告' },
  'home.starter.sampleReport.prompt': {
    en: 'Write a sample report in Word',
    zh: '用 Word 写一份示例报告',
  },
} satisfies Texts;
