import type { ReactA2uiComponentProps } from '@a2ui/react/v0_9';
import {
  AudioPlayerApi,
  ButtonApi,
  CardApi,
  ColumnApi,
  DividerApi,
  IconApi,
  ImageApi,
  ListApi,
  ModalApi,
  RowApi,
  TabsApi,
  TextApi,
  VideoApi,
} from '@a2ui/web_core/v0_9/basic_catalog';
import { Play } from 'lucide-react';
import { createContext, type CSSProperties, Fragment, use, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { RemoteImage } from '#renderer/platform/design/markdown/remote-image.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { openLink } from '#renderer/platform/workbench/open-link.ts';
import { ErrorText, toText } from './form-fields.tsx';
import { useFormHost } from './form-host.ts';
import { formIcons } from './form-icons.ts';
import { implement } from './implement.tsx';

type BuildChild = ReactA2uiComponentProps<unknown>['buildChild'];

/** True within a button, whose label is plain text. */
const LabelContext = createContext(false);

const headings = {
  h1: 'text-title font-semibold',
  h2: 'text-title font-semibold',
  h3: 'font-semibold',
  h4: 'font-semibold',
  h5: 'font-medium',
  caption: 'text-small text-muted',
};

const FormText = implement(TextApi, ({ props }) => {
  const { variant = 'body' } = props;
  const text = toText(props.text);
  if (use(LabelContext)) return text;
  if (variant === 'body') return <Markdown text={text} />;
  const Tag = variant === 'caption' ? 'p' : 'h3';
  return <Tag className={`wrap-anywhere ${headings[variant]}`}>{text}</Tag>;
});

const pictureSizes = {
  icon: '[&_img]:size-6',
  avatar: '[&_img]:size-10 [&_img]:rounded-full',
  smallFeature: '[&_img]:max-h-24',
  mediumFeature: '[&_img]:max-h-60',
  largeFeature: '[&_img]:max-h-96',
  header: '[&_img]:h-40 [&_img]:w-full',
};

const fits = {
  scaleDown: 'scale-down',
  contain: 'contain',
  cover: 'cover',
  fill: 'fill',
  none: 'none',
};

const FormImage = implement(ImageApi, ({ props }) => {
  const { variant = 'mediumFeature', fit = 'contain' } = props;
  const [url, alt] = [toText(props.url), toText(props.description)];
  const style = { '--fit': fits[fit] } as CSSProperties;
  return (
    <div style={style} className={`[&_img]:object-(--fit) ${pictureSizes[variant]}`}>
      {url.startsWith('data:image/') ? (
        <Picture src={url} alt={alt} />
      ) : (
        <RemoteImage src={url} alt={alt} />
      )}
    </div>
  );
});

const FormIcon = implement(IconApi, ({ props }) => {
  const { name } = props as { name: unknown };
  if (typeof name === 'object' && name !== null && 'svgPath' in name) {
    return (
      <svg viewBox="0 0 24 24" className="size-4 shrink-0 fill-current" aria-hidden>
        <path d={toText(name.svgPath)} />
      </svg>
    );
  }
  const Icon = formIcons[toText(name)];
  return Icon && <Icon size={16} className="shrink-0" aria-hidden />;
});

/** The page's policy allows no media from other servers. */
function MediaLink({ url, name }: { url: string; name: string }) {
  if (!URL.canParse(url) || !/^https?:/i.test(url)) return name;
  return (
    <Button
      icon={Play}
      title={url}
      className="w-fit"
      onClick={(event) => void openLink(url, event)}
    >
      {t('form.playMedia', { name: name || new URL(url).host })}
    </Button>
  );
}

const FormVideo = implement(VideoApi, ({ props }) => (
  <MediaLink url={toText(props.url)} name={toText(props.accessibility?.label)} />
));

const FormAudio = implement(AudioPlayerApi, ({ props }) => (
  <MediaLink url={toText(props.url)} name={toText(props.description)} />
));

type ChildReference = string | { id: string; basePath: string };

function Children({ list, buildChild }: { list: unknown; buildChild: BuildChild }) {
  if (!Array.isArray(list)) return null;
  return (list as ChildReference[]).map((child, index) => {
    const { id, basePath } = typeof child === 'string' ? { id: child, basePath: undefined } : child;
    return <Fragment key={`${id} ${basePath ?? index}`}>{buildChild(id, basePath)}</Fragment>;
  });
}

const justified: Record<string, string> = {
  end: 'flex-end',
  center: 'center',
  spaceBetween: 'space-between',
  spaceAround: 'space-around',
  spaceEvenly: 'space-evenly',
  stretch: 'stretch',
};
const aligned: Record<string, string> = { start: 'flex-start', center: 'center', end: 'flex-end' };

function flowStyle({
  justify = 'start',
  align = 'stretch',
}: {
  justify?: string;
  align?: string;
}): CSSProperties {
  return {
    justifyContent: justified[justify] ?? 'flex-start',
    alignItems: aligned[align] ?? 'stretch',
  };
}

const FormRow = implement(RowApi, ({ props, buildChild }) => (
  <div className="flex min-w-0 flex-wrap gap-3" style={flowStyle(props)}>
    <Children list={props.children} buildChild={buildChild} />
  </div>
));

const FormColumn = implement(ColumnApi, ({ props, buildChild }) => (
  <div className="flex min-w-0 flex-col gap-3" style={flowStyle(props)}>
    <Children list={props.children} buildChild={buildChild} />
  </div>
));

const FormList = implement(ListApi, ({ props, buildChild }) => (
  <div
    className={`flex min-w-0 gap-2 ${props.direction === 'horizontal' ? 'overflow-x-auto' : 'flex-col'}`}
    style={flowStyle({ align: props.align })}
  >
    <Children list={props.children} buildChild={buildChild} />
  </div>
));

const FormCard = implement(CardApi, ({ props, buildChild }) => (
  <Card className="p-3.5">{buildChild(props.child)}</Card>
));

const FormDivider = implement(DividerApi, ({ props }) =>
  props.axis === 'vertical' ? (
    <div className="w-px self-stretch bg-line" />
  ) : (
    <hr className="border-line" />
  ),
);

const FormTabs = implement(TabsApi, ({ props, buildChild }) => {
  const [shown, setShown] = useState('0');
  const tabs = props.tabs.map(({ title, child }, index) => ({
    id: `${index}`,
    label: toText(title),
    content: buildChild(child),
  }));
  return <Tabs label={t('form.details')} tabs={tabs} value={shown} onChange={setShown} />;
});

const FormModal = implement(ModalApi, ({ props, buildChild }) => {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      {/* The trigger is a button of its own, which the keyboard reaches. */}
      <div role="presentation" className="w-fit" onClick={() => setIsOpen(true)}>
        {buildChild(props.trigger)}
      </div>
      <Dialog isOpen={isOpen} onClose={() => setIsOpen(false)} title={t('form.details')}>
        {buildChild(props.content)}
      </Dialog>
    </>
  );
});

const buttonKinds = { default: 'secondary', primary: 'primary', borderless: 'quiet' } as const;

const FormButton = implement(ButtonApi, ({ props, buildChild }) => {
  const { variant = 'default', action, isValid, validationErrors: [problem] = [] } = props;
  const { press } = useFormHost();
  const [wasRefused, setWasRefused] = useState(false);
  const handleClick = (): void => {
    setWasRefused(isValid === false);
    if (isValid !== false && action) press(action);
  };
  return (
    <div className="flex flex-wrap items-center gap-3">
      <Button
        kind={buttonKinds[variant]}
        aria-label={toText(props.accessibility?.label) || undefined}
        onClick={handleClick}
      >
        <LabelContext value>{buildChild(props.child)}</LabelContext>
      </Button>
      <ErrorText>{wasRefused ? problem : undefined}</ErrorText>
    </div>
  );
});

export const formLayout = [
  FormText,
  FormImage,
  FormIcon,
  FormVideo,
  FormAudio,
  FormRow,
  FormColumn,
  FormList,
  FormCard,
  FormDivider,
  FormTabs,
  FormModal,
  FormButton,
];
