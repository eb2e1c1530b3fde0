/*
 * Gives tests a real service over a given folder, with an encryption that needs no system keyring
 * because it merely reverses the bytes.
 */
import type { SecretEncryption } from '../secrets/secret-encryption.ts';
import { SettingsService } from './settings-service.ts';

export const testEncryption: SecretEncryption = {
  isAsyncEncryptionAvailable: async () => true,
  getSelectedStorageBackend: () => 'test_keyring',
  encryptStringAsync: async (text) => Buffer.from(text).reverse(),
  // Reversed in a copy: `reverse` works in place and would turn the caller's bytes round.
  decryptStringAsync: async (bytes) => ({ shouldReEncrypt: false, result: Buffer.from(bytes).reverse().toString() }),
};

/** The real service over a folder of the test. */
export const openSettings = (home: string): SettingsService =>
  new SettingsService({ userDataPath: home, encryption: testEncryption, appVersion: '0.1.0', systemLocale: 'en' });
