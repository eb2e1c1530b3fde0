// A project's instructions can name files that are to join the prompt. Whatever such a reference says, keys and
// passwords are not sent to a model.
const SECRET_FOLDERS = new Set(['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.docker', '.password-store', '.git']);
const SECRET_FILE = new RegExp(
  [
    String.raw`\.env(?:rc|\.(?!(?:example|sample|template|dist)$).*)?`,
    String.raw`.*\.(?:pem|key|p12|pfx|jks|keystore|kdbx|ppk|asc|gpg)`,
    String.raw`id_(?:rsa|dsa|ecdsa|ed25519)(?:\..*)?`,
    String.raw`\.?(?:credentials|secrets?)(?:\.(?:json|ya?ml|toml|ini|txt))?`,
    String.raw`\.(?:netrc|npmrc|pypirc|pgpass|htpasswd|git-credentials)`,
  ]
    .map((pattern) => `^${pattern}$`)
    .join('|'),
  'i',
);

export function isSensitiveFile(canonicalPath: string): boolean {
  const names = canonicalPath.split(/[/\\]/);
  const name = names.pop() ?? '';
  return SECRET_FILE.test(name) || names.some((folder) => SECRET_FOLDERS.has(folder.toLowerCase()));
}
