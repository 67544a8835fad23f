;; Hashes lines, eight bytes at a time.
(module
  ;; The bytes, and behind them what was found: `line-hash.ts` says what stands where.
  (memory (export "memory") 33 33)

  ;; What a line begins with. Zero bytes would leave a zero as it is.
  (global $seed (export "seed") i64 (i64.const 0x243f6a8885a308d3))

  ;; One step: what goes in can be told from what comes out, so two lines that differ in one place never share a hash.
  (func $step (param $hash i64) (param $word i64) (result i64)
    (local.set $hash (i64.mul (i64.xor (local.get $hash) (local.get $word)) (i64.const 0x9fb21c651e98df25)))
    (i64.xor (local.get $hash) (i64.shr_u (local.get $hash) (i64.const 32))))

  ;; Goes on with the bytes of [$at, $end), a multiple of eight.
  (func $words (export "words") (param $at i32) (param $end i32) (param $hash i64) (result i64)
    (block $done
      (loop $next
        (br_if $done (i32.ge_u (local.get $at) (local.get $end)))
        (local.set $hash (call $step (local.get $hash) (i64.load align=1 (local.get $at))))
        (local.set $at (i32.add (local.get $at) (i32.const 8)))
        (br $next)))
    (local.get $hash))

  ;; Ends a line with its last bytes, [$at, $end). A one behind them tells how many they are.
  (func $last (export "last") (param $at i32) (param $end i32) (param $hash i64) (result i64)
    (local $whole i32) (local $bits i64)
    (local.set $whole (i32.add (local.get $at)
      (i32.and (i32.sub (local.get $end) (local.get $at)) (i32.const -8))))
    (local.set $hash (call $words (local.get $at) (local.get $whole) (local.get $hash)))
    (local.set $bits (i64.shl (i64.const 1)
      (i64.extend_i32_u (i32.shl (i32.sub (local.get $end) (local.get $whole)) (i32.const 3)))))
    (local.set $hash (call $step (local.get $hash) (i64.or (local.get $bits)
      (i64.and (i64.load align=1 (local.get $whole)) (i64.sub (local.get $bits) (i64.const 1))))))
    (call $step (local.get $hash) (i64.const 0)))

  ;; Hashes the lines that end in [$at, $end), without the carriage returns at their ends, at most $room. Writes the
  ;; hash of each to $hashes and the place behind its line feed to $ends. Answers how many they are.
  (func (export "lines") (param $at i32) (param $end i32) (param $hashes i32) (param $ends i32) (param $room i32)
      (result i32)
    (local $found i32) (local $scan i32) (local $lineFeed i32) (local $lineFeeds v128) (local $left i32)
    (local.set $left (local.get $room))
    (local.set $lineFeeds (i8x16.splat (i32.const 10)))
    (local.set $scan (local.get $at))
    (block $searched
      (loop $next
        (br_if $searched (i32.ge_u (local.get $scan) (local.get $end)))
        (local.set $found (i8x16.bitmask (i8x16.eq (v128.load align=1 (local.get $scan)) (local.get $lineFeeds))))
        (block $all
          (loop $line
            (br_if $all (i32.eqz (local.get $found)))
            (local.set $lineFeed (i32.add (local.get $scan) (i32.ctz (local.get $found))))
            (br_if $searched (i32.ge_u (local.get $lineFeed) (local.get $end)))
            (br_if $searched (i32.eqz (local.get $left)))
            (local.set $found (i32.and (local.get $found) (i32.sub (local.get $found) (i32.const 1))))
            (i64.store (local.get $hashes)
              (call $last (local.get $at) (call $withoutReturns (local.get $at) (local.get $lineFeed)) (global.get $seed)))
            (local.set $at (i32.add (local.get $lineFeed) (i32.const 1)))
            (i32.store (local.get $ends) (local.get $at))
            (local.set $hashes (i32.add (local.get $hashes) (i32.const 8)))
            (local.set $ends (i32.add (local.get $ends) (i32.const 4)))
            (local.set $left (i32.sub (local.get $left) (i32.const 1)))
            (br $line)))
        (local.set $scan (i32.add (local.get $scan) (i32.const 16)))
        (br $next)))
    (i32.sub (local.get $room) (local.get $left)))

  (func $withoutReturns (export "withoutReturns") (param $at i32) (param $end i32) (result i32)
    (block $done
      (loop $next
        (br_if $done (i32.le_u (local.get $end) (local.get $at)))
        (br_if $done (i32.ne (i32.load8_u (i32.sub (local.get $end) (i32.const 1))) (i32.const 13)))
        (local.set $end (i32.sub (local.get $end) (i32.const 1)))
        (br $next)))
    (local.get $end)))
