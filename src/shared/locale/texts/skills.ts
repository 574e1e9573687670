import type { Texts } from '../texts.ts';

export const skillsTexts = {
  'skills.examples.fallback.title': { en: 'Try this skill', zh: '试用此技能' },
  'skills.examples.fallback.description': {
    en: 'Ask what it can do for you.',
    zh: '问问它能为你做什么。',
  },
  'skills.examples.fallback.prompt': {
    en: 'Tell me in a few sentences what this skill can do, and suggest a first task for it.',
    zh: '请用几句话介绍这个技能能做什么，并建议一个可以先试的任务。',
  },
} satisfies Texts;
