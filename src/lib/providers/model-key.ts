const MAX_LENGTH = 512;

/** Names a model together with the harness that runs it. */
export function modelKey(harnessId: string, providerId: string, modelId: string): string {
  return [harnessId, providerId, modelId].join('/');
}

/** A model's own id may hold further slashes. */
export function isModelKey(text: string): boolean {
  return text.length <= MAX_LENGTH && /^[^/]+\/[^/]+\/./.test(text);
}
