import type { Texts } from '#shared/locale/texts.ts';

/** Texts that an import writes into tasks and schedules, in the language of that time. */
export const mainTexts = {
  'dataImport.imported.task': { en: 'Imported task', zh: '导入的任务' },
  'dataImport.imported.workspace': { en: 'Imported from {brand}', zh: '{brand} 导入任务' },
  'dataImport.imported.schedule': { en: 'Imported schedule', zh: '导入的定时任务' },
  'dataImport.review.schedule': {
    en: 'Please check when it runs. The original time could not be kept: {source}',
    zh: '【待复核】 原调度：{source}',
  },
  'dataImport.review.prompt': {
    en: 'Please write what it should do. It had no instructions.',
    zh: '【待复核】 缺少执行内容，请填写',
  },
  'dataImport.review.validity': {
    en: 'Please check when it runs. It was limited, which is not possible here: from {from} until {until}',
    zh: '【待复核】 生效区间：valid_from={from} valid_until={until}',
  },
  'dataImport.review.noDate': { en: 'any time', zh: 'NULL' },
  'dataImport.run.failed': {
    en: 'The run was marked as failed (status: {status}).',
    zh: '来源标记该次执行失败（status={status}）',
  },
  'dataImport.run.unclear': {
    en: 'It is not known whether the run succeeded (status: {status}).',
    zh: '无法判定来源执行结果（status={status}）',
  },
  'dataImport.run.noStatus': { en: 'unknown', zh: '未知' },
  'dataImport.group.red': { en: 'Red', zh: '红色' },
  'dataImport.group.yellow': { en: 'Yellow', zh: '黄色' },
  'dataImport.group.green': { en: 'Green', zh: '绿色' },
  'dataImport.group.blue': { en: 'Blue', zh: '蓝色' },
  'dataImport.group.design': { en: 'Design', zh: '设计' },
  'dataImport.group.slides': { en: 'Slides', zh: '幻灯片' },
  'dataImport.group.writing': { en: 'Writing', zh: '写作' },
} satisfies Texts;
