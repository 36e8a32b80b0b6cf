/*
 * Renders a provider and a model id side by side, taking the provider either as a row, labelled by
 * `providerAccountLabel`, or as finished text.
 */
import './model-name.css';
import { providerAccountLabel } from '#renderer/store';
import type { ProviderRow } from '#shared/models';

/** A model's provider and id. */
export function ModelName(props: { provider: ProviderRow | string; modelId: string }) {
  const { provider, modelId } = props;
  return (
    <span className="model-name">
      {typeof provider === 'string' ? provider : providerAccountLabel(provider)} ·{' '}
      <span className="model-id">{modelId}</span>
    </span>
  );
}
