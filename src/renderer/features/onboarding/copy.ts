import { toTextLanguage, type TextLanguage } from '#shared/locale/texts.ts';

export interface OnboardingFeature {
  eyebrow: string;
  /** The lines of the title. */
  title: readonly string[];
  description: string;
  /** The part of the message to remember, shown below the description. */
  emphasis?: string;
}

export interface OnboardingLabels {
  startTitle: string;
  /** Names the tour for assistive technology. */
  regionLabel: string;
  skip: string;
  back: string;
  next: string;
  finish: string;
  /** Has the placeholders "{step}" and "{total}". */
  progress: string;
  readingText: string;
  efficient: string;
  efficientText: string;
  comfortable: string;
  comfortableText: string;
}

interface OnboardingCopy {
  productName: string;
  features: readonly OnboardingFeature[];
  labels: OnboardingLabels;
}

/** The tour loads only once for most people, so its texts come with it instead of with the first page. */
const copies: Record<TextLanguage, OnboardingCopy> = {
  en: {
    productName: 'NuvikWork',
    features: [
      {
        eyebrow: 'Welcome',
        title: ['Say what you need,', 'NuvikWork does the work'],
        description: 'Write a task as you would to a colleague. It plans the steps and does them.',
      },
      {
        eyebrow: 'Your files',
        title: ['It works', 'where your files are'],
        description:
          'Choose a folder, and NuvikWork reads, writes and tidies the documents in it. The results open beside the conversation.',
      },
      {
        eyebrow: 'You decide',
        title: ['Nothing important', 'without your OK'],
        description: 'Before it changes or sends something that matters, it asks you.',
        emphasis: 'You can stop a task at any time.',
      },
      {
        eyebrow: 'Your tools',
        title: ['Teach it', 'how you work'],
        description:
          'Skills add abilities, connectors bring in your other programs, and scheduled tasks run by themselves.',
      },
    ],
    labels: {
      startTitle: 'How should NuvikWork show its work?',
      regionLabel: 'Welcome to NuvikWork',
      skip: 'Skip',
      back: 'Back',
      next: 'Next',
      finish: 'Get started',
      progress: 'Step {step} of {total}',
      readingText: 'You can change this later in the settings.',
      efficient: 'Results first',
      efficientText: 'Long lists of steps are folded, so that you see the answer at once.',
      comfortable: 'Every step',
      comfortableText: 'You follow the work as it happens.',
    },
  },
  zh: {
    productName: '努维办公',
    features: [
      {
        eyebrow: '欢迎',
        title: ['说出您的需要，', '努维办公来完成'],
        description: '像给同事留言一样写下任务，它会规划步骤并逐一完成。',
      },
      {
        eyebrow: '您的文件',
        title: ['文件在哪里，', '就在哪里工作'],
        description: '选择一个文件夹，努维办公就能读取、撰写和整理其中的文档。结果会在对话旁打开。',
      },
      {
        eyebrow: '由您决定',
        title: ['重要的事，', '先征得您同意'],
        description: '在更改或发送重要内容之前，它会先询问您。',
        emphasis: '您可以随时停止任务。',
      },
      {
        eyebrow: '您的工具',
        title: ['让它熟悉', '您的工作方式'],
        description: '技能带来新的能力，连接器接入您的其他程序，定时任务会自动运行。',
      },
    ],
    labels: {
      startTitle: '您希望努维办公如何显示工作过程？',
      regionLabel: '欢迎使用努维办公',
      skip: '跳过',
      back: '上一步',
      next: '下一步',
      finish: '开始使用',
      progress: '第 {step} 步，共 {total} 步',
      readingText: '您以后可以在设置中更改。',
      efficient: '结果优先',
      efficientText: '折叠较长的步骤列表，让您立即看到结果。',
      comfortable: '每个步骤',
      comfortableText: '随时查看工作的每一步进展。',
    },
  },
};

export interface CopyOptions {
  locale?: string;
  /** Replaces the default name of the product in the default texts. */
  productName?: string;
  /** Replace the default features, and are shown unchanged. */
  features?: readonly OnboardingFeature[];
  labels?: Partial<OnboardingLabels>;
}

/** Returns the texts of the tour for a language, with the product's name filled in. */
export function resolveOnboardingCopy(options: CopyOptions): Omit<OnboardingCopy, 'productName'> {
  const { locale = 'zh-CN', features = [], labels } = options;
  const defaults = copies[toTextLanguage(locale)];
  const productName = options.productName?.trim() || defaults.productName;
  const localize = (text: string): string =>
    text.replaceAll(defaults.productName, () => productName);
  const localizeFeature = ({ emphasis, ...feature }: OnboardingFeature): OnboardingFeature => ({
    eyebrow: localize(feature.eyebrow),
    title: feature.title.map(localize),
    description: localize(feature.description),
    ...(emphasis !== undefined && { emphasis: localize(emphasis) }),
  });
  return {
    features: features.length > 0 ? features : defaults.features.map(localizeFeature),
    labels: {
      ...defaults.labels,
      startTitle: localize(defaults.labels.startTitle),
      regionLabel: localize(defaults.labels.regionLabel),
      ...labels,
    },
  };
}
