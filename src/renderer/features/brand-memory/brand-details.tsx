import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { ImagePlus, Plus } from 'lucide-react';
import { type SubmitEvent, useRef, useState } from 'react';
import * as z from 'zod/mini';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { readDataUrl } from '#renderer/platform/desktop/read-data-url.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useKeptText } from '#renderer/platform/storage/use-kept-text.ts';
import type {
  BrandProfile,
  BrandProfileUpdate,
  BrandProfileView,
} from '#shared/brand-memory/profile.ts';
import { MAX_LOGO_BYTES } from '#shared/brand-memory/records.ts';

const separator = /[,，、;；\n]/;
const maxSuggestions = 4;
const logoTypes = ['image/png', 'image/jpeg', 'image/webp'];
const failureTexts = {
  conflict: 'brandMemory.conflict',
  invalidImage: 'brandMemory.logo.invalid',
} as const;

/** The fields of the form. Lists are written with commas. */
const texts = ['brandNameCn', 'brandNameEn'] as const;
const lists = [
  'brandShops',
  'mainCategories',
  'salesRegions',
  'publishPlatforms',
  'imageTypes',
  'videoTypes',
  'shops',
  'accounts',
] as const;
type Values = Record<(typeof lists)[number] | (typeof texts)[number] | 'brandConcept', string>;

/** What the user has typed, and the revision that it was made from. */
const draftSchema = z.object({
  values: z.record(z.string(), z.string()),
  revision: z.number(),
});

/** Lets the user tell about their brand. */
export function BrandDetails() {
  const { brandMemory } = useRpc();
  const { data, error, refetch } = useQuery(brandMemory.getProfile.queryOptions());
  if (data) return <DetailsForm key={data.revision} document={data} />;
  if (error) return <ErrorState error={error} onRetry={() => void refetch()} />;
  return <SkeletonLines label={t('design.loading')} />;
}

function DetailsForm({ document }: { document: BrandProfileView }) {
  const { brandMemory } = useRpc();
  const queryClient = useQueryClient();
  const { data: options = {} } = useQuery(brandMemory.getOptions.queryOptions());
  const { profile, revision } = document;
  const [draft, setDraft] = useKeptText({ name: 'brand-details', schema: draftSchema });
  const typed = draft?.revision === revision ? draft.values : {};
  const values: Values = { ...toValues(profile), ...typed };
  const change = (name: keyof Values, value: string): void =>
    setDraft({ values: { ...typed, [name]: value }, revision });
  const [logo, setLogo] = useState<string | null>();
  const save = useMutation({
    mutationFn: (update: BrandProfileUpdate) => brandMemory.saveProfile.mutate(update),
    onSuccess(saved) {
      toast.success(t('brandMemory.saved'));
      setDraft(undefined);
      queryClient.setQueryData(brandMemory.getProfile.queryOptions().queryKey, saved);
    },
  });
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    if (save.isPending) return;
    save.mutate({
      profile: toProfile(values),
      expectedRevision: revision,
      ...(logo !== undefined && { logo: logo === null ? null : toUpload(logo) }),
    });
  };
  const field = (name: keyof Values) => ({
    label: t(`brandMemory.details.${name}`),
    value: values[name],
    onChange: ({ target }: { target: { value: string } }) => change(name, target.value),
  });
  return (
    <form className="flex flex-col gap-4" onSubmit={submit}>
      <LogoField logo={logo === undefined ? document.logoUrl : logo} onChange={setLogo} />
      <div className="grid gap-4 sm:grid-cols-2">
        {texts.map((name) => (
          <TextField key={name} maxLength={2000} {...field(name)} />
        ))}
      </div>
      <TextArea maxLength={2000} {...field('brandConcept')} />
      <p className="text-small text-muted">{t('brandMemory.details.commas')}</p>
      <div className="grid gap-4 sm:grid-cols-2">
        {lists.map((name) => (
          <div key={name} className="flex min-w-0 flex-col gap-1.5">
            <TextField maxLength={4000} {...field(name)} />
            <Suggestions
              label={t('brandMemory.details.suggestions', {
                field: t(`brandMemory.details.${name}`),
              })}
              options={(options as Partial<Record<string, string[]>>)[name]}
              value={values[name]}
              onChange={(value) => change(name, value)}
            />
          </div>
        ))}
      </div>
      <div className="flex items-center justify-end gap-3">
        {save.error && (
          <p role="alert" className="text-small text-danger">
            {failureText(save.error, failureTexts)}
          </p>
        )}
        <Button type="submit" kind="primary" isBusy={save.isPending}>
          {t('brandMemory.save')}
        </Button>
      </div>
    </form>
  );
}

interface SuggestionsProps {
  label: string;
  options: readonly string[] | undefined;
  /** The entries of the field, with commas. */
  value: string;
  onChange: (value: string) => void;
}

/** Offers entries that the field does not hold yet and, while the user types one, those that begin like it. */
function Suggestions({ label, options: given = [], value, onChange }: SuggestionsProps) {
  // An entry with a comma would become two.
  const options = given.filter((option) => !separator.test(option));
  const entries = value.split(separator).map((entry) => entry.trim());
  const typed = options.includes(entries.at(-1) ?? '') ? '' : (entries.pop() ?? '');
  const kept = entries.filter(Boolean);
  const matching = options.filter(
    (option) => !kept.includes(option) && option.toLowerCase().startsWith(typed.toLowerCase()),
  );
  // A finished entry that is not among the options stays.
  const isOwn = typed !== '' && matching.length === 0;
  const shown = isOwn ? options.filter((option) => !kept.includes(option)) : matching;
  if (shown.length === 0) return null;
  const present = isOwn ? [...kept, typed] : kept;
  return (
    <div role="group" aria-label={label} className="flex flex-wrap gap-1">
      {shown.slice(0, maxSuggestions).map((option) => (
        <Button
          key={option}
          size="small"
          kind="quiet"
          icon={Plus}
          onClick={() => onChange([...present, option].join(', '))}
        >
          {option}
        </Button>
      ))}
    </div>
  );
}

interface LogoFieldProps {
  /** A data address. */
  logo: string | null;
  onChange: (logo: string | null) => void;
}

function LogoField({ logo, onChange }: LogoFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const choose = async (file: File): Promise<void> => {
    if (logoTypes.includes(file.type) && file.size <= MAX_LOGO_BYTES) {
      onChange(await readDataUrl(file));
    } else toast.warning(t('brandMemory.logo.invalid'));
  };
  return (
    <div className="flex flex-wrap items-center gap-3">
      {logo && (
        <Picture
          src={logo}
          alt={t('brandMemory.logo')}
          className="size-16 rounded-control border border-line bg-raised object-contain"
        />
      )}
      <Button icon={ImagePlus} onClick={() => input.current?.click()}>
        {logo ? t('brandMemory.logo.replace') : t('brandMemory.logo.add')}
      </Button>
      {logo && (
        <Button kind="quiet" onClick={() => onChange(null)}>
          {t('brandMemory.logo.remove')}
        </Button>
      )}
      <FileInput
        ref={input}
        accept={logoTypes.join()}
        aria-label={t('brandMemory.logo')}
        onChoose={([file]) => file && void choose(file)}
      />
    </div>
  );
}

function toUpload(dataUrl: string): { base64: string; mimeType: string } {
  const [, mimeType = '', base64 = ''] = /^data:([^;,]*);base64,(.*)$/.exec(dataUrl) ?? [];
  return { base64, mimeType };
}

function toValues({ brandInfo, competitorInfo, salesInfo }: BrandProfile): Values {
  const join = (items: string[], other = ''): string =>
    [...items, other].filter(Boolean).join(', ');
  return {
    brandNameCn: brandInfo.brandNameCn,
    brandNameEn: brandInfo.brandNameEn,
    brandConcept: brandInfo.brandConcept,
    brandShops: join(brandInfo.brandShops),
    mainCategories: join(salesInfo.mainCategories),
    salesRegions: join(salesInfo.salesRegions, salesInfo.salesRegionOther),
    publishPlatforms: join(salesInfo.publishPlatforms, salesInfo.publishPlatformOther),
    imageTypes: join(salesInfo.imageTypes, salesInfo.imageTypeOther),
    videoTypes: join(salesInfo.videoTypes, salesInfo.videoTypeOther),
    shops: join(competitorInfo.shops),
    accounts: join(competitorInfo.accounts),
  };
}

function toProfile(values: Values): BrandProfileUpdate['profile'] {
  const split = (name: keyof Values): string[] => {
    const items = values[name].split(separator).map((item) => item.trim().slice(0, 200));
    return [...new Set(items)].filter(Boolean).slice(0, 100);
  };
  const { brandNameCn, brandNameEn, brandConcept } = values;
  return {
    brandInfo: { brandNameCn, brandNameEn, brandConcept, brandShops: split('brandShops') },
    competitorInfo: { shops: split('shops'), accounts: split('accounts') },
    salesInfo: {
      mainCategories: split('mainCategories'),
      salesRegions: split('salesRegions'),
      publishPlatforms: split('publishPlatforms'),
      imageTypes: split('imageTypes'),
      videoTypes: split('videoTypes'),
      salesRegionOther: '',
      publishPlatformOther: '',
      imageTypeOther: '',
      videoTypeOther: '',
    },
  };
}
