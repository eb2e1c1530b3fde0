// What each option of curl and wget carries.
export type TransferRole = 'flag' | 'data' | 'optionalData' | 'path' | 'writePath' | 'config' | 'structured';

/**
 * Keys are whole option names with their dashes and without a value, so "--output=x" must be split
 * before the lookup. Upper and lower case differ: for curl "-o" is a writePath and "-O" a flag. A
 * name that is not in the map gives undefined, which is not the same as a flag. Of the roles, only
 * flag means that no value can follow; config is a file that holds further options.
 */
export type TransferOptionTable = ReadonlyMap<string, TransferRole>;

/**
 * Builds the map from one string of names for each role, then adds the opposite of each long flag.
 * The Record type demands a row for every role, so a program with no names for a role passes an
 * empty string, as wgetOptions does for optionalData.
 */
function table(rows: Record<TransferRole, string>): TransferOptionTable {
  const roles = new Map<string, TransferRole>();
  for (const [role, names] of Object.entries(rows) as [TransferRole, string][]) {
    // The rows begin with a line break, which makes an empty first part; the filter drops it. A
    // name written under two roles would keep the later one.
    for (const name of names.split(/\s+/).filter(Boolean)) roles.set(name, role);
  }
  // Goes over a copy, because a loop over the map itself would also visit the names set on the
  // way.
  for (const [name, role] of [...roles]) {
    if (role !== 'flag' || !name.startsWith('--')) continue;
    // Both directions are needed, as some flags are listed only in their negative form:
    // "--no-buffer" gives "--buffer", and "--location" gives "--no-location".
    const opposite = name.startsWith('--no-') ? `--${name.slice(5)}` : `--no-${name.slice(2)}`;
    // A listed role must win over the derived one. For wget "--no-config" is a flag, but its
    // opposite "--config" names a file and would lose that role without this check.
    if (!roles.has(opposite)) roles.set(opposite, 'flag');
  }
  return roles;
}

export const curlOptions = table({
  flag: `
    -0 -1 -2 -3 -4 -6 -: -# -a -B -f -g -G -i -I -j -J -k -l -L -M -n -N -O -p -q -R -s -S -v -V -Z
    --anyauth --append --basic --ca-native --cert-status --compressed --compressed-ssh --create-dirs --crlf --digest
    --disable --disable-eprt --disable-epsv --disallow-username-in-url --doh-cert-status --doh-insecure --fail
    --fail-early --fail-with-body --false-start --form-escape --ftp-create-dirs --ftp-pasv --ftp-pret
    --ftp-skip-pasv-ip --ftp-ssl-ccc --ftp-ssl-control --get --globoff --haproxy-protocol --head --http0.9 --http1.0
    --http1.1 --http2 --http2-prior-knowledge --http3 --http3-only --ignore-content-length --include --insecure --ipv4
    --ipv6 --junk-session-cookies --list-only --location --location-trusted --mail-rcpt-allowfails --manual --metalink
    --mptcp --negotiate --netrc --netrc-optional --next --no-alpn --no-buffer --no-clobber --no-keepalive --no-npn
    --no-progress-meter --no-sessionid --ntlm --ntlm-wb --parallel --parallel-immediate --path-as-is --post301
    --post302 --post303 --progress-bar --proxy-anyauth --proxy-basic --proxy-ca-native --proxy-digest --proxy-http2
    --proxy-insecure --proxy-negotiate --proxy-ntlm --proxy-ssl-allow-beast --proxy-ssl-auto-client-cert --proxytunnel
    --raw --remote-header-name --remote-name --remote-name-all --remote-time --remove-on-error --retry-all-errors
    --retry-connrefused --sasl-ir --show-error --show-headers --silent --skip-existing --socks5-basic --socks5-gssapi
    --socks5-gssapi-nec --ssl --ssl-allow-beast --ssl-auto-client-cert --ssl-no-revoke --ssl-reqd
    --ssl-revoke-best-effort --sslv2 --sslv3 --styled-output --suppress-connect-headers --tcp-fastopen --tcp-nodelay
    --tftp-no-options --tlsv1 --tlsv1.0 --tlsv1.1 --tlsv1.2 --tlsv1.3 --tr-encoding --trace-ids --trace-time
    --use-ascii --verbose --version --xattr`,
  data: `
    -A -C -e -m -P -Q -r -t -u -U -x -X -y -Y
    --abstract-unix-socket --aws-sigv4 --cert-type --ciphers --connect-timeout --connect-to --continue-at
    --create-file-mode --curves --data-raw --delegation --dns-interface --dns-ipv4-addr --dns-ipv6-addr --dns-servers
    --doh-url --engine --expect100-timeout --form-string --ftp-account --ftp-alternative-to-user --ftp-method
    --ftp-port --ftp-ssl-ccc-mode --happy-eyeballs-timeout-ms --haproxy-clientip --hostpubmd5 --hostpubsha256
    --interface --ip-tos --ipfs-gateway --keepalive-cnt --keepalive-time --key-type --krb --limit-rate --local-port
    --login-options --mail-auth --mail-from --mail-rcpt --max-filesize --max-redirs --max-time --noproxy
    --oauth2-bearer --parallel-max --pass --preproxy --proto --proto-default --proto-redir --proxy --proxy-cert-type
    --proxy-ciphers --proxy-key-type --proxy-pass --proxy-service-name --proxy-tls13-ciphers --proxy-tlsauthtype
    --proxy-tlspassword --proxy-tlsuser --proxy-user --proxy1.0 --quote --range --rate --referer --request
    --request-target --resolve --retry --retry-delay --retry-max-time --sasl-authzid --service-name --socks4 --socks4a
    --socks5 --socks5-gssapi-service --socks5-hostname --speed-limit --speed-time --telnet-option --tftp-blksize
    --tls-max --tls13-ciphers --tlsauthtype --tlspassword --tlsuser --user --user-agent --vlan-priority`,
  optionalData: '-h --help',
  path: `
    -T --cacert --capath --crlfile --egd-file --etag-compare --key --netrc-file --proxy-cacert --proxy-capath
    --proxy-crlfile --proxy-key --pubkey --random-file --unix-socket --upload-file`,
  writePath: `
    -c -D -o --alt-svc --cookie-jar --dump-header --etag-save --hsts --libcurl --output --output-dir --stderr --trace
    --trace-ascii`,
  config: '-K --config',
  structured: `
    -b -d -E -F -H -w -z --cert --cookie --data --data-ascii --data-binary --data-urlencode --form --header --json
    --pinnedpubkey --proxy-cert --proxy-header --proxy-pinnedpubkey --time-cond --url --url-query --variable
    --write-out`,
});

/**
 * Short names must not be carried over from the curl table: "-O" is a flag there and a writePath
 * here, "-K" is a config file there and a flag here, and "-T" changes from path to data.
 * "--header" is plain data for wget, while curl can also read headers from a file. "--post-data"
 * holds the body itself and "--post-file" names the file with it, hence their different roles.
 * "-e" carries a line in the syntax of wgetrc, which can set a file name as well as a plain
 * setting, so it is structured.
 */
export const wgetOptions = table({
  flag: `
    -4 -6 -b -c -d -E -F -H -k -K -L -m -n -N -p -q -r -S -v -V -x
    --adjust-extension --ask-password --auth-no-challenge --background --backup-converted --content-disposition
    --content-on-error --continue --convert-file-only --convert-links --debug --delete-after --follow-ftp --force-html
    --force-directories --ftps-clear-data-connection --ftps-fallback-to-ftp --ftps-implicit --ftps-resume-ssl --help
    --https-only --if-modified-since --ignore-case --ignore-length --inet4-only --inet6-only --input-metalink-stdin
    --keep-badhash --keep-session-cookies --mirror --no-cache --no-check-certificate --no-clobber --no-config
    --no-cookies --no-directories --no-dns-cache --no-glob --no-host-directories --no-hsts --no-http-keep-alive
    --no-iri --no-netrc --no-parent --no-passive-ftp --no-proxy --no-remove-listing --no-verbose
    --no-warc-compression --no-warc-digests --no-warc-keep-log --page-requisites --preserve-permissions
    --protocol-directories --quiet --random-wait --recursive --relative --retr-symlinks --retry-connrefused
    --retry-on-host-error --server-response --show-progress --span-hosts --spider --strict-comments --timestamping
    --trust-server-names --unlink --use-server-timestamps --verbose --version --warc-cdx --xattr`,
  data: `
    -A -B -D -I -l -Q -R -t -T -U -w -X
    --accept --accept-regex --base --bind-address --body-data --certificate-type --ciphers --compression
    --connect-timeout --cut-dirs --default-page --dns-servers --dns-timeout --domains --exclude-directories
    --exclude-domains --follow-tags --ftp-password --ftp-user --header --http-password --http-user --ignore-tags
    --include-directories --level --limit-rate --local-encoding --max-redirect --method --password --post-data
    --prefer-family --private-key-type --progress --proxy-password --proxy-user --quota --read-timeout --referer
    --regex-type --reject --reject-regex --remote-encoding --report-speed --restrict-file-names --retry-on-http-error
    --secure-protocol --start-pos --timeout --tries --user --user-agent --wait --waitretry --warc-header
    --warc-max-size`,
  optionalData: '',
  path: `
    -i --body-file --ca-certificate --ca-directory --certificate --crl-file --egd-file --input-file --load-cookies
    --post-file --private-key --random-file --warc-dedup`,
  writePath: `
    -a -o -O -P --append-output --directory-prefix --hsts-file --output-document --output-file --rejected-log
    --save-cookies --warc-file --warc-tempdir`,
  config: '--config',
  structured: '-e --execute --pinnedpubkey',
});
