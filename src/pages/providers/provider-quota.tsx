/*
 * Lets a person say where a provider reports its remaining quota, and shows what it reports. The
 * route and the format are saved on the provider through providers.change. Without a route there
 * is no format, no preview and no request. Reading does the asking; the preview button merely
 * raises a number that is part of its question.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type {
  BaseUrlProvider,
  BaseUrlProviderUsageFormat,
  CustomProviderUsageOutcome,
} from '../../lib/types/providers/base-url-provider.ts';
import { Setting } from '../settings/setting.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { DetailHeading } from '../ui/patterns/frame.tsx';
import { Pick } from '../ui/pick.tsx';
import type { Choice } from '../ui/segments.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { QuotaLines } from '../usage/quota-lines.tsx';
import { providerKey, providersOf } from './providers.ts';
import { SavedField } from '../settings/saved-field.tsx';

/**
 * The values are stored as they are; the labels are only for the picker.
 */
const FORMATS: Choice<BaseUrlProviderUsageFormat>[] = [
  { value: 'auto', label: 'Find it by itself' },
  { value: 'command-code', label: 'Command Code' },
  { value: 'new-api', label: 'new-api or one-api' },
  { value: 'zai', label: 'Z.ai' },
  { value: 'kimi', label: 'Kimi Code' },
];

/** Where the provider tells what is left, and what it tells there now. */
export function ProviderQuota({ provider }: { provider: BaseUrlProvider }) {
  const workspace = useWorkspace();
  const providers = providersOf(workspace);
  // How often Preview was pressed since this was mounted. Zero has a meaning of its own in
  // Reading.
  const [previews, setPreviews] = useState(0);
  // The default is only for the picker. Reading passes on the format as stored, which may be
  // undefined.
  const { usagePath, usageFormat = 'auto' } = provider;
  return (
    <>
      <DetailHeading title="Quota">
        {usagePath && (
          <button type="button" className="quiet" onClick={() => setPreviews(previews + 1)}>
            <RefreshCw className="i" />
            Preview
          </button>
        )}
      </DetailHeading>
      <SavedField
        name="Usage route"
        of={providerKey(provider)}
        note="A path or an address that tells what is left. It is sent the key."
        placeholder="/status"
        value={usagePath ?? ''}
        onSave={(route) => providers.change(provider, { usagePath: route })}
      />
      {usagePath && (
        <>
          <Setting name="Usage format">
            <Pick
              label="Usage format"
              className="pick boxed"
              choices={FORMATS}
              value={usageFormat}
              onChange={(format) =>
                void workspace.notices.attempt(() => providers.change(provider, { usageFormat: format }))
              }
            />
          </Setting>
          <Reading provider={provider} usagePath={usagePath} previews={previews} />
        </>
      )}
    </>
  );
}

/**
 * Mounted only while there is a route, so usagePath is a plain string here and not an optional
 * one.
 */
function Reading({
  provider,
  usagePath,
  previews,
}: {
  provider: BaseUrlProvider;
  usagePath: string;
  previews: number;
}) {
  const { api } = useWorkspace();
  const { harnessId, id, baseURL, usageFormat, headers, apiKeyRef } = provider;
  // The saved provider's own values, without headers or key; harnessId and id tell whose they are.
  const request = { harnessId, id, baseURL, usagePath, usageFormat };
  // The text stands for all that the answer depends on. Headers and key reference are in it though
  // the request lacks them, so that changing either makes a new question.
  const answer = useAnswer(
    JSON.stringify([request, headers, apiKeyRef, previews]),
    async (): Promise<CustomProviderUsageOutcome> => {
      // A recent reading serves until somebody asks; only the preview says why there is none.
      const usage = previews === 0 ? await api.invoke('baseUrlProviders:fetchUsage', harnessId, id) : null;
      // At zero previews a null from fetchUsage leads on to previewUsage, so two calls may be
      // made. From the first press on, only the preview is asked.
      return usage ? { usage } : api.invoke('baseUrlProviders:previewUsage', request);
    },
  );
  // The order matters: still waiting, then a call that failed, then a provider that answered
  // without usage and says why, and last the quota itself.
  if (!answer) return <WorkingLine>Asking the provider</WorkingLine>;
  if (!answer.value) return <FailedAnswer of={answer} />;
  if (!answer.value.usage) return <StateLine mark="fail">{answer.value.message}</StateLine>;
  return <QuotaLines quota={answer.value.usage} className="record" />;
}
