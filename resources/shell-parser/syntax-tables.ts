// The parser library speaks of operators as numbers and of nodes as objects with more fields than anybody reads.
const none = Array.from({ length: 9 }, () => '');

/**
 * The place in this list is the number that the library gives an operator, so `convert` looks it
 * up by index. The nine fillers put `&` at 9 and `&&` at 10; adding or dropping one sign shifts
 * the names of all that follow.
 */
export const operators: readonly string[] = [
  ...none,
  ...`& && || | |& $ $' $" \${ $[ $( $(( [ [[ ( (( } ] ) )) ; ;; ;& ;;& ;| ! ~ ++ -- * ** == != <= >= += -= *= /= %=
  &= |= ^= <<= >>= > >> < <> <& >& >| << <<- <<< &> &>> <( >( + :+ - :- ? :? = := % %% # ## ^ ^^ , ,, @ / // : -e -f
  -d -c -b -p -S -L -k -g -u -G -O -N -r -w -x -s -t -z -n -o -v -R =~ -nt -ot -ef -eq -ne -le -ge -lt -gt`.split(
    /\s+/,
  ),
];

const fieldsOf = (rows: string): Record<string, readonly string[]> =>
  Object.fromEntries(
    rows
      .trim()
      .split(/[;\n]/)
      .map((row) => row.trim().split(' '))
      .map(([type = '', ...fields]) => [type, fields]),
  );

/**
 * A field of the library's nodes enters the tree only if it is listed here under its type.
 * `Expansion`, `Replace` and `Slice` are the kinds that the conversion picks for objects without a
 * position. Checks that read `Hdoc`, `Word` or `Redirs` depend on these rows.
 */
export const convertedFields = fieldsOf(`
  File Stmts;Stmt Cmd Redirs Negated Background Coprocess;CallExpr Args Assigns;Block Stmts;Subshell Stmts
  BinaryCmd Op X Y;ForClause Select Loop Do;WordIter Name InPos Items;IfClause Cond Then Else;WhileClause Until Cond Do
  FuncDecl RsrvWord Name Body;DeclClause Variant Args;TestClause X;UnaryTest Op X;BinaryTest Op X Y;ParenTest X
  TimeClause Stmt;Assign Name Value Append Naked Index Array;ArrayExpr Elems;ArrayElem Index Value
  Redirect Op N Word Hdoc;Word Parts;Lit Value;SglQuoted Dollar Value;DblQuoted Dollar Parts
  ParamExp Param Index Exp Excl Length Width Slice Repl Names;Expansion Op Word;Slice Offset Length;Replace All Orig With
  ArithmExp X;UnaryArithm Op Post X;BinaryArithm Op X Y;ParenArithm X;CmdSubst Stmts Backquotes;ProcSubst Stmts`);
