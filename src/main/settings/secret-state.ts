import { Emitter, type Event } from '../../shared/event.ts';
import { createLogger } from '../logging/logger.ts';
import type { SecretDocumentIdentity } from '../secrets/secret-document.ts';

// Whoever lends a secret out for a while has to notice that it changed, also when another process changed it. Each secret
// that somebody asked about has a generation: a number that was handed out never holds again after a change.
const log = createLogger('secret-state');

export class SecretState {
  readonly #readIdentity: () => SecretDocumentIdentity | null;
  readonly #changed = new Emitter<void>();
  readonly #secretGenerations = new Map<string, number>();
  /** Unset until the document was first looked at. */
  #observedSecretFingerprint: string | null | undefined;
  #observedSecretMutation: number | null = null;
  #secretMutationRegressed = false;
  #providerConfigRevision = 0;

  constructor(readIdentity: () => SecretDocumentIdentity | null) {
    this.#readIdentity = readIdentity;
  }

  readonly onLeaseStateChanged: Event<void> = this.#changed.event;

  getSecretGeneration(key: string): number {
    const fingerprint = this.#readFingerprint();
    if (this.#observedSecretFingerprint !== undefined && fingerprint !== this.#observedSecretFingerprint) {
      this.#observedSecretFingerprint = fingerprint;
      this.secretStatesChanged(this.#secretGenerations.keys());
    }
    this.#observedSecretFingerprint = fingerprint;
    const generation = this.#secretGenerations.get(key) ?? 0;
    this.#secretGenerations.set(key, generation);
    return generation;
  }

  getProviderConfigRevision(): number {
    return this.#providerConfigRevision;
  }

  /** False once an older document has taken the place of a newer one: nobody can say what its secrets are worth. */
  isSecretIdentityUsable(): boolean {
    return !this.#secretMutationRegressed;
  }

  secretStatesChanged(keys: Iterable<string>): void {
    for (const key of [...keys]) {
      const generation = this.#secretGenerations.get(key);
      if (generation !== undefined) this.#secretGenerations.set(key, generation + 1);
    }
    this.#changed.fire();
  }

  providerConfigChanged(): void {
    this.#providerConfigRevision += 1;
    this.#changed.fire();
  }

  /** The secret store calls it with every commit, also with the state that it found before. */
  readonly observeCommit = (
    keys: readonly string[],
    previous: SecretDocumentIdentity | null,
    current: SecretDocumentIdentity,
  ): void => {
    if (this.#observedSecretMutation !== null && (previous?.mutation ?? 0) < this.#observedSecretMutation)
      this.#secretMutationRegressed = true;
    const changed = new Set(keys);
    if (
      this.#observedSecretFingerprint !== undefined &&
      this.#observedSecretFingerprint !== identityFingerprint(previous)
    ) {
      for (const key of this.#secretGenerations.keys()) changed.add(key);
    }
    this.#observedSecretFingerprint = identityFingerprint(current);
    this.#observedSecretMutation = current.mutation;
    this.secretStatesChanged(changed);
  };

  #readFingerprint(): string | null {
    try {
      const identity = this.#readIdentity();
      // An older document that was put back must still be noticed at the next commit.
      if (identity?.mutation)
        this.#observedSecretMutation = Math.max(this.#observedSecretMutation ?? 0, identity.mutation);
      return identityFingerprint(identity);
    } catch (error) {
      log.warn({ err: error }, 'the stored secrets cannot be identified');
      return 'unreadable';
    }
  }
}

function identityFingerprint(identity: SecretDocumentIdentity | null): string | null {
  return identity && `${identity.mutation ?? 'legacy'}:${identity.fingerprint}`;
}
