import type { Texts } from '../texts.ts';

export const skillsTexts = {
  'skills.title': { en: 'Skills', zh: '技能' },
  'skills.text': {
    en: 'A skill tells the agent how to do a certain kind of work. It uses the right one by itself; with @ you choose one.',
    zh: '技能告诉助手如何完成某类工作。助手会自动选用合适的技能，您也可以输入 @ 来指定。',
  },
  'skills.own': { en: 'Yours', zh: '我的技能' },
  'skills.own.none': {
    en: 'When the agent has done something well, ask it in that task to make a skill of it.',
    zh: '当助手很好地完成某项工作后，可在该任务中让它将做法保存为技能。',
  },
  'skills.builtin': { en: 'Included', zh: '内置技能' },
  'skills.delete': { en: 'Delete', zh: '删除' },
  'skills.delete.title': { en: 'Delete “{name}”?', zh: '删除“{name}”？' },
  'skills.delete.text': { en: 'This cannot be undone.', zh: '此操作无法撤销。' },

  'skills.examples.fallback.title': { en: 'Try this skill', zh: '试用此技能' },
  'skills.examples.fallback.description': {
    en: 'Ask what it can do for you.',
    zh: '问问它能为您做什么。',
  },
  'skills.examples.fallback.prompt': {
    en: 'Tell me in a few sentences what this skill can do, and suggest a first task for it.',
    zh: '请用几句话介绍这个技能能做什么，并建议一个可以先试的任务。',
  },
} satisfies Texts;
