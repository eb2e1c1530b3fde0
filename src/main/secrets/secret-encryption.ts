import { CodedError } from '../../shared/coded-error.ts';

// What turns a secret into bytes that are safe on disk. The desktop and the host without windows bring one each.
export interface SecretEncryption {
  isAsyncEncryptionAvailable(): Promise<boolean>;
  /** "external_key" for keys of our own, else the name that the system's safe storage gives itself. */
  getSelectedStorageBackend(): string;
  encryptStringAsync(text: string): Promise<Uint8Array>;
  /** `shouldReEncrypt` asks for a fresh ciphertext of the same text. */
  decryptStringAsync(bytes: Uint8Array): Promise<{ shouldReEncrypt: boolean; result: string }>;
}

export const EXTERNAL_KEY_BACKEND = 'external_key';

// None of these errors may say anything of a secret: they end up in logs and windows.

/** The stored document, or a key that was asked for, breaks a rule. */
export class SecretDocumentValidationError extends CodedError {
  constructor(message: string, options?: ErrorOptions) {
    super('secret-document-invalid', message, options);
    this.name = 'SecretDocumentValidationError';
  }
}

export class SecretDocumentDecryptionError extends CodedError {
  constructor() {
    super('secret-decryption-failed', 'Stored secret could not be decrypted');
    this.name = 'SecretDocumentDecryptionError';
  }
}

export class SecretEncryptionUnavailableError extends CodedError {
  constructor() {
    super('secret-encryption-unavailable', 'Host encryption is unavailable for encrypted secret storage');
    this.name = 'SecretEncryptionUnavailableError';
  }
}
