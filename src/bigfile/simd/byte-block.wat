;; Searches a block of bytes, sixteen at a time.
(module
  ;; A chunk with the kept end of the one before, the needles, and the hits: `byte-block.ts` says what stands where.
  ;; The size is fixed, which the engine rewards.
  (memory (export "memory") 19 19)

  ;; The position after the n-th line feed from $at on; where there are fewer, minus their number, minus 1.
  (func (export "skipLines") (param $at i32) (param $end i32) (param $n i32) (result i32)
    (local $left i32) (local $found i32) (local $count i32) (local $lineFeeds v128)
    (local.set $left (local.get $n))
    (local.set $lineFeeds (i8x16.splat (i32.const 10)))
    (block $searched
      (loop $next
        (br_if $searched (i32.ge_s (local.get $at) (local.get $end)))
        (local.set $found (i8x16.bitmask (i8x16.eq (v128.load (local.get $at)) (local.get $lineFeeds))))
        (if (i32.gt_s (i32.add (local.get $at) (i32.const 16)) (local.get $end)) (then
          (local.set $found (i32.and (local.get $found)
            (i32.sub (i32.shl (i32.const 1) (i32.sub (local.get $end) (local.get $at))) (i32.const 1))))))
        (local.set $count (i32.popcnt (local.get $found)))
        (if (i32.ge_s (local.get $count) (local.get $left)) (then
          (loop $drop
            (local.set $left (i32.sub (local.get $left) (i32.const 1)))
            (if (i32.gt_s (local.get $left) (i32.const 0)) (then
              (local.set $found (i32.and (local.get $found) (i32.sub (local.get $found) (i32.const 1))))
              (br $drop))))
          (return (i32.add (i32.add (local.get $at) (i32.ctz (local.get $found))) (i32.const 1)))))
        (local.set $left (i32.sub (local.get $left) (local.get $count)))
        (local.set $at (i32.add (local.get $at) (i32.const 16)))
        (br $next)))
    (i32.sub (i32.sub (local.get $left) (local.get $n)) (i32.const 1)))

  ;; Finds the needle wherever it lies wholly in [$at, $end), without overlaps, up to $room times. For each place it
  ;; writes two numbers to $hits: the place and how many line feeds stand between $at and it. Behind them it writes
  ;; where to search on, and the line feeds up to there. Answers the number of places. Two of the needle's bytes
  ;; are compared at sixteen places at once, all of them where both agree. A call for each sixteen would cost a third
  ;; of the speed.
  (func (export "find") (param $at i32) (param $end i32) (param $needle i32) (param $folds i32) (param $length i32)
      (param $hits i32) (param $room i32) (result i32)
    (local $probe1 i32) (local $byte1 v128) (local $fold1 v128)
    (local $probe2 i32) (local $byte2 v128) (local $fold2 v128)
    (local $lineFeeds v128) (local $lines i32) (local $ends i32)
    (local $found i32) (local $place i32) (local $free i32) (local $inside i32) (local $hit i32)
    (local.set $probe1 (i32.sub (local.get $length) (i32.const 1)))
    (local.set $probe2 (i32.shr_u (local.get $probe1) (i32.const 1)))
    (local.set $byte1 (i8x16.splat (i32.load8_u (i32.add (local.get $needle) (local.get $probe1)))))
    (local.set $fold1 (i8x16.splat (i32.load8_u (i32.add (local.get $folds) (local.get $probe1)))))
    (local.set $byte2 (i8x16.splat (i32.load8_u (i32.add (local.get $needle) (local.get $probe2)))))
    (local.set $fold2 (i8x16.splat (i32.load8_u (i32.add (local.get $folds) (local.get $probe2)))))
    (local.set $lineFeeds (i8x16.splat (i32.const 10)))
    (local.set $hit (local.get $hits))
    (local.set $room (i32.add (local.get $hits) (i32.shl (local.get $room) (i32.const 3))))
    (local.set $free (local.get $at))
    (local.set $end (i32.sub (local.get $end) (local.get $probe1)))
    (block $searched
      (loop $next
        (br_if $searched (i32.ge_s (local.get $at) (local.get $end)))
        (local.set $ends (i8x16.bitmask (i8x16.eq (v128.load (local.get $at)) (local.get $lineFeeds))))
        (local.set $found (i8x16.bitmask (v128.and
          (i8x16.eq (local.get $byte1)
            (v128.or (v128.load (i32.add (local.get $at) (local.get $probe1))) (local.get $fold1)))
          (i8x16.eq (local.get $byte2)
            (v128.or (v128.load (i32.add (local.get $at) (local.get $probe2))) (local.get $fold2))))))
        (if (i32.gt_s (i32.add (local.get $at) (i32.const 16)) (local.get $end)) (then
          (local.set $inside (i32.sub (i32.shl (i32.const 1) (i32.sub (local.get $end) (local.get $at))) (i32.const 1)))
          (local.set $ends (i32.and (local.get $ends) (local.get $inside)))
          (local.set $found (i32.and (local.get $found) (local.get $inside)))))
        (block $tried
          (loop $try
            (br_if $tried (i32.eqz (local.get $found)))
            (local.set $place (i32.add (local.get $at) (i32.ctz (local.get $found))))
            (local.set $found (i32.and (local.get $found) (i32.sub (local.get $found) (i32.const 1))))
            (br_if $try (i32.lt_s (local.get $place) (local.get $free)))
            (br_if $try (i32.eqz
              (call $standsAt (local.get $place) (local.get $needle) (local.get $folds) (local.get $length))))
            (i32.store (local.get $hit) (local.get $place))
            (local.set $inside (i32.sub (i32.shl (i32.const 1) (i32.sub (local.get $place) (local.get $at))) (i32.const 1)))
            (i32.store offset=4 (local.get $hit)
              (i32.add (local.get $lines) (i32.popcnt (i32.and (local.get $ends) (local.get $inside)))))
            (local.set $hit (i32.add (local.get $hit) (i32.const 8)))
            (local.set $free (i32.add (local.get $place) (local.get $length)))
            (if (i32.eq (local.get $hit) (local.get $room)) (then
              ;; A needle holds no line feed: as many lie before its end as before its start.
              (i32.store (local.get $hit) (local.get $free))
              (i32.store offset=4 (local.get $hit) (i32.load (i32.sub (local.get $hit) (i32.const 4))))
              (return (i32.shr_u (i32.sub (local.get $hit) (local.get $hits)) (i32.const 3)))))
            (br $try)))
        (local.set $lines (i32.add (local.get $lines) (i32.popcnt (local.get $ends))))
        (local.set $at (i32.add (local.get $at) (i32.const 16)))
        (br $next)))
    (if (i32.gt_s (local.get $end) (local.get $free)) (then (local.set $free (local.get $end))))
    (i32.store (local.get $hit) (local.get $free))
    (i32.store offset=4 (local.get $hit) (local.get $lines))
    (i32.shr_u (i32.sub (local.get $hit) (local.get $hits)) (i32.const 3)))

  ;; Whether the needle stands at this place. Folds are set in the text before comparing.
  (func $standsAt (param $place i32) (param $needle i32) (param $folds i32) (param $length i32) (result i32)
    (local $i i32)
    (loop $compare
      (if (i32.ne
            (i32.load8_u (i32.add (local.get $needle) (local.get $i)))
            (i32.or
              (i32.load8_u (i32.add (local.get $place) (local.get $i)))
              (i32.load8_u (i32.add (local.get $folds) (local.get $i))))) (then
        (return (i32.const 0))))
      (local.set $i (i32.add (local.get $i) (i32.const 1)))
      (br_if $compare (i32.lt_s (local.get $i) (local.get $length))))
    (i32.const 1)))
