import type { Texts } from '../texts.ts';

export const skillsTexts = {
  'skills.title': { en: 'Skills', zh: '技能' },
  'skills.text': {
    en: 'Skills teach the agent how to do specific kinds of work. It picks them automatically, or you can type @ to choose one.',
    zh: '技能告诉助手如何完成某类工作。助手会自动选用合适的技能，您也可以输入 @ 来指定。',
  },
  'skills.search': { en: 'Search skills', zh: '搜索技能' },
  'skills.noMatch': { en: 'No matching skills', zh: '没有匹配的技能' },
  'skills.own': { en: 'My skills', zh: '我的技能' },
  'skills.own.none': { en: 'No skills yet', zh: '还没有技能' },
  'skills.own.none.text': {
    en: 'When a task goes well, ask the agent to save its approach as a skill.',
    zh: '任务完成得好时，可以让助手将做法保存为技能。',
  },
  'skills.builtin': { en: 'Built-in skills', zh: '内置技能' },
  'skills.delete': { en: 'Delete', zh: '删除' },
  'skills.delete.title': { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  'skills.delete.text': { en: 'This cannot be undone.', zh: '此操作无法撤销。' },
} satisfies Texts;
